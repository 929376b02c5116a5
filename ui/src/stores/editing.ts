import { errorText } from '../backend/backend';
import { t } from '../texts';
import { Store } from './store';

type Change<T> = T extends unknown[] ? T : T extends object ? Changes<T> : T;
export type Changes<T> = { [K in keyof T]?: Change<T[K]> };

const isRecord = (value: unknown): value is object => typeof value === 'object' && value !== null;

// The members that differ, also in nested objects.
export function changesBetween<T extends object>(before: T, now: T): Changes<T> {
  const changes: Changes<T> = {};
  for (const key of Object.keys(now) as (keyof T)[]) {
    const [old, value] = [before[key], now[key]];
    if (!isRecord(old) || !isRecord(value)) {
      if (old !== value) changes[key] = value as Change<T[keyof T]>;
    } else {
      const inner = changesBetween(old, value);
      if (Object.keys(inner).length > 0) changes[key] = inner as Change<T[keyof T]>;
    }
  }
  return changes;
}

function withChanges<T extends object>(before: T, changes: Changes<T>): T {
  const now = { ...before };
  for (const key of Object.keys(changes) as (keyof T)[]) {
    const [old, value] = [before[key], changes[key]];
    if (!isRecord(value)) now[key] = value as T[keyof T];
    else if (isRecord(old)) now[key] = withChanges(old, value) as T[keyof T];
  }
  return now;
}

export interface Conflict {
  path: string[]; // names of the nested members that lead to the value: ['powers', 'join']
  mine: unknown;
  theirs: unknown;
}

function conflictsBetween(mine: object, theirs: object, path: string[] = []): Conflict[] {
  const others = new Map<string, unknown>(Object.entries(theirs));
  return Object.entries(mine).flatMap(([key, value]: [string, unknown]) => {
    const their = others.get(key);
    if (!others.has(key) || their === value) return [];
    const at = [...path, key];
    return isRecord(value) && isRecord(their)
      ? conflictsBetween(value, their, at)
      : [{ path: at, mine: value, theirs: their }];
  });
}

// The names of the two form members for a secret such as a password. `value` is the member for the secret
// itself, which the page never gets. `isSet` is the member that tells whether the secret is set.
export type Secret<T> = [value: keyof T & string, isSet: keyof T & string];

// A form for data that other users may change at the same time: only what the user has changed is ever sent.
export class Editing<T extends object> {
  readonly form = new Store<T | null>(null); // null until it has been read
  readonly failure = new Store('');
  private saved: T | null = null;
  constructor(
    private read: () => Promise<T>,
    private secret?: Secret<T>,
  ) {}

  // Reads the data. Changes that the user has not saved yet stay in the form.
  async load(): Promise<void> {
    try {
      await this.readConflicts();
      this.failure.set('');
    } catch (error) {
      this.failure.set(errorText(error));
    }
  }

  // Loads the data again and returns conflicts: members that both the user and somebody else have changed.
  // Each conflict is returned only once. If the user saves again after that, their value wins.
  async readConflicts(): Promise<Conflict[]> {
    const before = this.saved;
    const fresh = await this.read();
    const changes = this.changes();
    this.saved = fresh;
    this.form.set(withChanges(fresh, changes));
    if (!before) return [];
    const theirs = changesBetween(before, fresh);
    return [...conflictsBetween(changes, theirs), ...this.secretConflict(changes, theirs)];
  }

  private secretConflict(mine: Changes<T>, their: Changes<T>): Conflict[] {
    const [value, isSet] = this.secret ?? [];
    if (!value || !isSet || !(value in mine) || !(isSet in their) || (!mine[value] && !their[isSet]))
      return [];
    return [{ path: [value], mine: Boolean(mine[value]), theirs: their[isSet] }];
  }

  change(part: Partial<T>): void {
    const form = this.form.get();
    if (form) this.form.set({ ...form, ...part });
  }

  changes(): Changes<T> {
    const form = this.form.get();
    return this.saved && form ? changesBetween(this.saved, form) : {};
  }

  isChanged(): boolean {
    return Object.keys(this.changes()).length > 0;
  }
}

const longest = 120; // letters of a quoted text
const lead = 20; // letters before the difference

// Shortens two long texts for an error message. Both begin shortly before their first difference, which would
// otherwise be cut off.
export function quoteDifference(one: string, other: string): [string, string] {
  const [a, b] = [[...one], [...other]];
  let same = 0;
  while (same < a.length && a[same] === b[same]) same++;
  const start = Math.max(a.length, b.length) > longest ? Math.max(0, same - lead) : 0;
  const quote = (text: string[]) =>
    [start > 0 && '…', text.slice(start, start + longest).join(''), text.length > start + longest && '…']
      .filter(Boolean)
      .join(' ');
  return [quote(a), quote(b)];
}

// Detects if two people edit the same text. Call the returned function before saving. It fails if somebody
// else has changed the text meanwhile, but only once for each change: if the user saves again, their text
// wins.
export function conflictCheck(field: string, before: string, read: () => Promise<string>) {
  let seen = before;
  return async (mine: string): Promise<void> => {
    const now = await read();
    if (now === seen || now === mine) return;
    seen = now;
    const words = { field, now: now || '–', yours: mine || '–' };
    throw new Error(`${t('form.changedMeanwhile')}\n${t('form.conflict', words)}`);
  };
}
