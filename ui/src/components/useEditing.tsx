import { useEffect, useState } from 'react';
import { type Changes, type Conflict, Editing, quoteDifference, type Secret } from '../stores/editing';
import { useStore } from '../stores/store';
import { t } from '../texts';
import { Failure } from './Failure';

// Describes a value of a form for an error message. Returns the label of the value's field, and the value as
// readable text.
export type Describe = (path: string[], value: unknown) => [label: string, value: string];

export function plainValue(value: unknown): string {
  if (typeof value === 'boolean') return t(value ? 'permissions.yes' : 'permissions.no');
  return String(value ?? '').trim() || '–';
}

export const secretValue = (isSet: unknown): string => (isSet ? '••••' : '–');

const conflictText = (conflicts: Conflict[], describe: Describe): string =>
  [
    t('form.changedMeanwhile'),
    ...conflicts.map(({ path, mine, theirs }) => {
      const [field, their] = describe(path, theirs);
      const [now, yours] = quoteDifference(their, describe(path, mine)[1]);
      return t('form.conflict', { field, now, yours });
    }),
  ].join('\n');

export function useEditing<T extends object>(read: () => Promise<T>, describe: Describe, secret?: Secret<T>) {
  const [editing] = useState(() => new Editing(read, secret));
  const form = useStore(editing.form);
  const failure = useStore(editing.failure);
  useEffect(() => void editing.load(), [editing]);
  return {
    form,
    failure,
    load: () => void editing.load(),
    isChanged: editing.isChanged(),
    change: (part: Partial<T>) => editing.change(part),
    // Saves the changes, unless they conflict with changes by other users. If saving fails, the server may
    // already have stored some of the changes. So the data is loaded again, and the next attempt only sends
    // the remaining changes.
    async save(send: (changes: Changes<T>) => Promise<unknown>): Promise<unknown> {
      const conflicts = await editing.readConflicts();
      if (conflicts.length > 0) throw new Error(conflictText(conflicts, describe));
      if (!editing.isChanged()) return null; // nothing to save: another user has made the same changes
      try {
        return await send(editing.changes());
      } catch (error) {
        await editing.load();
        throw error;
      }
    },
  };
}

interface UnreadProps {
  editing: { failure: string; load: () => void };
}

// Shown instead of a form's fields until their values are loaded.
export function Unread({ editing: { failure, load } }: UnreadProps) {
  if (!failure) return <p className="hint">{t('form.loading')}</p>;
  return (
    <>
      <Failure text={failure} />
      <div className="button-row start">
        <button type="button" className="kq-btn" onClick={load}>
          {t('common.tryAgain')}
        </button>
      </div>
    </>
  );
}
