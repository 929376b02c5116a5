import { keepingWindowOpen } from '../../actions/oneByOne';
import { errorKind, errorText, quietly, request } from '../../backend/backend';
import { showFailure } from '../../stores/dialogs';
import { Store } from '../../stores/store';
import type { PermissionValue, Subject } from '../../backend/permissions';
import { t } from '../../texts';

// One permission of a group, channel or person. `granted` is the power that is needed to change this
// permission. It can be set even if the permission has no `value`.
export interface Entry {
  value?: number;
  negated: boolean;
  skip: boolean;
  granted?: number;
}
export type Entries = ReadonlyMap<string, Entry>;

export interface Held {
  subject: Subject;
  name: string; // of the group, channel or person
  entries: Entries | null; // null until they have been read
  failure: string;
}

export interface Change {
  holder: Pick<Held, 'subject' | 'name'>;
  permission: string;
  before: Entry;
  after: Entry;
}

// A conflict: the user changes a field that somebody else has just changed. `theirs` is the other person's
// value.
export interface Conflict {
  permission: string;
  field: (typeof fields)[number];
  mine: Entry[Conflict['field']];
  theirs: Entry[Conflict['field']];
}

type Outcome = 'done' | 'refused' | 'gone'; // 'gone' = the group, channel or person was deleted
const gone = ['group-unknown', 'channel', 'person-unknown'];

export const unset: Entry = { negated: false, skip: false };
const fields = ['value', 'negated', 'skip', 'granted'] as const;

const isSame = (a: Entry, b: Entry) => fields.every((field) => a[field] === b[field]);

export const isSet = (entry: Entry | undefined): entry is Entry =>
  entry?.value !== undefined || entry?.granted !== undefined;

// How much power a value gives: -1 means unlimited.
export const powerOfValue = ({ value = 0 }: Entry): number => (value === -1 ? Infinity : value);

// The backend sends a value of 0 if only `granted` is set. In this case the permission has no value.
const entryOf = ({ value, negated, skip, granted, isSet: isZero }: PermissionValue): Entry => ({
  value: value === 0 && granted !== undefined && !isZero ? undefined : value,
  negated,
  skip,
  granted,
});

function differences(holder: Held, now: Entries): Change[] {
  const old: Entries = holder.entries ?? new Map();
  return [...new Set([...old.keys(), ...now.keys()])]
    .map((permission) => ({
      holder,
      permission,
      before: old.get(permission) ?? unset,
      after: now.get(permission) ?? unset,
    }))
    .filter(({ before, after }) => !isSame(before, after));
}

// Applies the user's changes to the latest values. Only the fields that the user has changed are overwritten.
function mergeChanges(now: Entries, changes: Change[]): { next: Change[]; conflicts: Conflict[] } {
  const conflicts: Conflict[] = [];
  const next = changes.map((change) => {
    const { permission, before, after } = change;
    const theirs = now.get(permission) ?? unset;
    const mine = fields.filter((field) => before[field] !== after[field]);
    for (const field of mine) {
      if (theirs[field] !== before[field] && theirs[field] !== after[field])
        conflicts.push({ permission, field, mine: after[field], theirs: theirs[field] });
    }
    const wanted = Object.fromEntries(mine.map((field) => [field, after[field]]));
    return { ...change, before: theirs, after: { ...theirs, ...wanted } };
  });
  return { next, conflicts };
}

const entriesOf = (list: PermissionValue[]): Entries =>
  new Map(list.map((each) => [each.name, entryOf(each)]));

const keyOf = (connectionId: string, subject: Subject) => JSON.stringify([connectionId, subject]);

let preloaded: { of: string; asked: number; entries: Entries | null } | null = null;

// Preloads the permissions that the user will probably open next. If the user opens them before the answer
// has arrived, the page sends a new request, and this answer is ignored.
export function preloadValues(connectionId: string, subject: Subject): void {
  const mine: typeof preloaded = {
    of: keyOf(connectionId, subject),
    asked: performance.now(),
    entries: null,
  };
  preloaded = mine;
  const answer = request('permissions:list-values', { connectionId, ...subject });
  quietly(answer.then((list) => (mine.entries = entriesOf(list))));
}

const freshness = 1000; // milliseconds for which loaded permissions count as up to date

export const sameSubject = (a: Subject, b?: Subject): boolean => JSON.stringify(a) === JSON.stringify(b);

// The permissions of the selected group, channel or person. Only one request runs at a time. So if the user
// quickly selects fifty groups one after the other, most of them are never requested, and the last one is
// loaded as soon as possible.
export class Values {
  readonly held = new Store<Held | null>(null);
  readonly done = new Store<readonly Change[][]>([]); // the changes that can be undone, the latest at the end
  private isReading = false;
  private writing = 0;
  private mustReadAgain = false;
  private asked = -Infinity;
  // The latest permissions from the server. null = they have not been loaded since the user's last change.
  private latest: { subject: Subject; asked: number; entries: Entries } | null = null;
  private changed = -Infinity;
  private turn: Promise<unknown> = Promise.resolve();
  constructor(
    readonly connectionId: string,
    private onServer = () => ({ connectionId }),
    private confirmChange: (changes: Change[]) => true | Promise<boolean> = () => true,
    private confirmOverwrite: (name: string, conflicts: Conflict[]) => true | Promise<boolean> = () => true,
  ) {}

  show(subject: Subject, name: string): void {
    const known = preloaded?.of === keyOf(this.connectionId, subject) && preloaded.entries ? preloaded : null;
    preloaded = null;
    this.held.set({ subject, name, entries: known?.entries ?? null, failure: '' });
    this.asked = known?.asked ?? -Infinity;
    this.refresh();
  }

  // Reloads the permissions, unless the last request was less than a second ago.
  refresh(): void {
    if (performance.now() - this.asked > freshness) void this.read();
  }

  async read(): Promise<void> {
    this.asked = performance.now();
    this.mustReadAgain = true;
    if (this.isReading || this.writing > 0) return;
    this.isReading = true;
    while (this.mustReadAgain && this.writing === 0) {
      this.mustReadAgain = false;
      const asked = this.held.get();
      if (!asked) break;
      let answer: Partial<Held>;
      try {
        answer = { entries: await this.readLatest(asked.subject), failure: '' };
      } catch (error) {
        answer = { failure: errorText(error) };
      }
      const now = this.held.get();
      if (now?.subject === asked.subject && !this.mustReadAgain && this.writing === 0) {
        const isOld = answer.entries && now.entries && differences(now, answer.entries).length === 0;
        this.held.set({ ...now, ...answer, ...(isOld && { entries: now.entries }) });
      }
    }
    this.isReading = false;
  }

  async change(change: Change): Promise<void> {
    const answer = this.confirmChange([change]);
    if (answer !== true && !(await keepingWindowOpen(() => answer))) return;
    this.showOptimistically(change);
    await this.inTurn(async () => {
      const [now] = (await this.mergeWithLatest([change])) ?? [];
      if (now && !isSame(now.before, now.after) && (await this.write(now)) === 'done')
        this.done.set([...this.done.get(), [now]]);
    });
  }

  // Undoes the last change, and returns what was undone. If the server refuses, the user can try to undo the
  // change again later. If this function is called twice at once, it undoes two changes, one after the other.
  undo(): Promise<Change[]> {
    return this.inTurn(async () => {
      const last = this.done.get().at(-1);
      if (!last) return [];
      const back = last.map((change) => ({ ...change, before: change.after, after: change.before }));
      if (!(await this.confirmChange(back))) return [];
      const changes = await this.mergeWithLatest(back);
      if (!changes) return [];
      this.done.set(this.done.get().filter((each) => each !== last));
      for (const [i, change] of changes.entries()) {
        const outcome = await this.write(change);
        if (outcome === 'refused') this.done.set([...this.done.get(), last.slice(i)]);
        if (outcome !== 'done') return last.slice(0, i);
      }
      return last;
    });
  }

  // Copies the permissions of another group. The selected group keeps its own position in the list of groups.
  async copyFrom(source: Subject, copy: () => Promise<unknown>): Promise<void> {
    const held = this.held.get();
    if (!held?.entries) throw new Error(held?.failure || t('form.loading'));
    if (!(await this.confirmChange(differences(held, await this.listOf(source))))) return;
    await copy();
    const changes = differences(held, await this.listOf(held.subject));
    const place = changes.find(({ permission }) => permission === 'i_group_sort_id');
    if (place) await this.write({ ...place, before: place.after, after: place.before });
    const others = changes.filter((change) => change !== place);
    if (others.length > 0) this.done.set([...this.done.get(), others]);
    await this.read();
  }

  // Changes run one after the other, because each builds on the result of the one before.
  private inTurn<Result>(work: () => Promise<Result>): Promise<Result> {
    this.writing++;
    const done = this.turn.then(work).finally(() => {
      this.writing--;
      void this.read();
    });
    this.turn = done.catch(() => {});
    // the window stays open until the change is saved, because users often type a number and close the window
    // at once
    return keepingWindowOpen(() => done);
  }

  // Compares the user's changes with the latest permissions from the server. Other administrators may have
  // changed the same permissions, and servers send no event for that. In this case the user is asked whose
  // values to keep. Returns null if they keep the others' values.
  private async mergeWithLatest(changes: Change[]): Promise<Change[] | null> {
    const { subject, name } = changes[0]!.holder;
    const { latest } = this;
    const isFresh =
      latest && sameSubject(latest.subject, subject) && performance.now() - latest.asked < freshness;
    // If the user has no right to read the permissions, conflicts cannot be found. The changes are sent
    // anyway, because the user may still have the right to make them.
    const now = isFresh ? latest.entries : await this.readLatest(subject).catch(() => null);
    if (!now) return changes;
    const { next, conflicts } = mergeChanges(now, changes);
    return conflicts.length === 0 || (await this.confirmOverwrite(name, conflicts)) ? next : null;
  }

  private async readLatest(subject: Subject): Promise<Entries> {
    const asked = performance.now();
    const entries = await this.listOf(subject);
    if (asked > this.changed) this.latest = { subject, asked, entries };
    return entries;
  }

  private async listOf(subject: Subject): Promise<Entries> {
    return entriesOf(await request('permissions:list-values', { ...this.onServer(), ...subject }));
  }

  // Shows a change on the page before the server has confirmed it.
  private showOptimistically({ holder: { subject }, permission, after }: Change): void {
    const now = this.held.get();
    if (now?.entries && sameSubject(now.subject, subject))
      this.held.set({ ...now, entries: new Map(now.entries).set(permission, after) });
  }

  private async write(change: Change): Promise<Outcome> {
    const { holder, permission, before, after } = change;
    const { value, negated, skip, granted } = after;
    try {
      const of = { ...this.onServer(), subject: holder.subject, name: permission };
      if (value === undefined) {
        if (before.value !== undefined) await request('permissions:remove-value', { ...of, mode: 'value' });
      } else if (value !== before.value || negated !== before.negated || skip !== before.skip) {
        await request('permissions:set-value', { ...of, mode: 'value', value, negated, skip });
      }
      if (granted === undefined) {
        if (before.granted !== undefined) await request('permissions:remove-value', { ...of, mode: 'grant' });
      } else if (granted !== before.granted) {
        await request('permissions:set-value', { ...of, mode: 'grant', value: granted });
      }
      this.showOptimistically(change);
      return 'done';
    } catch (error) {
      // The server has refused the change, so the page shows the old value again. This value is not loaded
      // from the server, because the user may no longer have the right to read it.
      this.showOptimistically({ ...change, after: before });
      showFailure(errorText(error));
      return gone.includes(errorKind(error)) ? 'gone' : 'refused';
    } finally {
      this.changed = performance.now();
      this.latest = null;
    }
  }
}
