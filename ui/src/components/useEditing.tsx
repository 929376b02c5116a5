import { useEffect, useState } from 'react';
import { type Changes, Editing } from '../stores/editing';
import { useStore } from '../stores/store';
import { t } from '../texts';
import { Failure } from './Failure';

export function useEditing<T extends object>(read: () => Promise<T>) {
  const [editing] = useState(() => new Editing(read));
  const form = useStore(editing.form);
  const failure = useStore(editing.failure);
  useEffect(() => void editing.load(), [editing]);
  return {
    form,
    failure,
    load: () => void editing.load(),
    isChanged: editing.isChanged(),
    change: (part: Partial<T>) => editing.change(part),
    // Part of it may have been saved when it fails: what is left then are the changes that are still missing.
    async save(send: (changes: Changes<T>) => Promise<unknown>): Promise<void> {
      try {
        await send(editing.changes());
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

// In place of the fields while there is nothing to put into them.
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
