import { expect, test, vi } from 'vitest';
import { isAtWork } from '../../actions/oneByOne';
import { request } from '../../backend/backend';
import { playBackend } from '../../../dev/playedBackend';
import { type Conflict, preloadValues, unset, Values } from './values';

const group = (groupId: number) => ({ kind: 'server-group', groupId }) as const;
const kick = 'i_client_kick_from_server_power';

function start() {
  const backend = playBackend();
  vi.stubGlobal('window', { kq: backend.door });
  const values = new Values('c1');
  const sent = () =>
    backend.calls
      .filter(({ channel }) => !['permissions:list-values', 'app:hold-quit'].includes(channel))
      .map(({ channel }) => channel);
  const read = () => vi.waitFor(() => expect(values.held.get()?.entries).toBeTruthy());
  return { backend, values, sent, read };
}

test('clicking through fifty groups never shows the values of one under the name of another', async () => {
  const { backend, values, read } = start();
  const answers: (() => void)[] = [];
  backend.answers['permissions:list-values'] = (subject) =>
    new Promise((resolve) => {
      const value = 'groupId' in subject ? subject.groupId : 0;
      answers.push(() => resolve([{ name: kick, value, negated: false, skip: false }]));
    });
  const seen: (number | undefined)[][] = [];
  values.held.subscribe(() => {
    const { subject, entries } = values.held.get()!;
    if (entries) seen.push(['groupId' in subject ? subject.groupId : 0, entries.get(kick)?.value]);
  });
  for (let id = 1; id <= 50; id++) {
    values.show(group(id), `Group ${id}`);
    // From time to time, the server answers a request while the user is already selecting other groups.
    if (id % 7 === 0) answers.pop()?.();
    await new Promise((done) => setTimeout(done));
  }
  await vi.waitFor(() => {
    answers.splice(0).forEach((answer) => answer());
    expect(values.held.get()!.entries).toBeTruthy();
  });
  await read();
  expect(seen.at(-1)).toEqual([50, 50]);
  for (const [id, value] of seen) expect(value).toBe(id);
});

test('preloaded values are shown at once, but never instead of newer ones', async () => {
  const { backend, values, read } = start();
  const answers: (() => void)[] = [];
  let value = 1;
  backend.answers['permissions:list-values'] = () => {
    const list = [{ name: kick, value, negated: false, skip: false }];
    return new Promise((resolve) => answers.push(() => resolve(list)));
  };
  const answer = async () => {
    await vi.waitFor(() => expect(answers).not.toEqual([]));
    answers.splice(0).forEach((each) => each());
    await new Promise((done) => setTimeout(done));
  };
  const shown = () => values.held.get()!.entries?.get(kick)?.value;
  preloadValues('c1', group(6));
  await answer();
  values.show(group(6), 'Admins');
  expect(shown()).toBe(1);
  expect(answers).toEqual([]);

  preloadValues('c1', group(6));
  values.show(group(6), 'Admins'); // the user opens the group before its preloaded values have arrived
  await answer();
  await read();
  value = 2;
  values.show(group(6), 'Admins');
  await answer();
  expect(shown()).toBe(2);
});

test('a change sends only the changed fields, and can be undone while another group is shown', async () => {
  const { backend, values, sent, read } = start();
  values.show(group(7), 'Guest');
  await read();
  const holder = { subject: group(7), name: 'Guest' };
  const first = { ...unset, value: 20 };
  const second = { ...first, granted: 50 };
  const changing = values.change({ holder, permission: 'i_new_power', before: unset, after: first });
  expect(isAtWork()).toBe(true); // the window stays open until the change is saved
  await changing;
  expect(isAtWork()).toBe(false);
  await values.change({ holder, permission: 'i_new_power', before: first, after: second });
  expect(sent()).toEqual(['permissions:set-value', 'permissions:set-value']);
  values.show(group(8), 'Others');
  const taken = await Promise.all([values.undo(), values.undo()]); // the user undoes twice without waiting
  expect(taken.flat().map(({ holder, before }) => [holder.name, before])).toEqual([
    ['Guest', first],
    ['Guest', unset],
  ]);
  expect(sent().slice(2)).toEqual(['permissions:remove-value', 'permissions:remove-value']);
  expect(values.done.get()).toEqual([]);
  const left = await backend.answers['permissions:list-values']!(group(7));
  expect(left.find(({ name }) => name === 'i_new_power')).toBeUndefined();
});

test('after a refused change the page shows the old value again', async () => {
  const { backend, values, read } = start();
  vi.stubGlobal('document', { documentElement: {} });
  values.show(group(6), 'Admins');
  await read();
  const before = values.held.get()!.entries!.get(kick)!;
  backend.answers['permissions:set-value'] = () => Promise.reject(new Error('insufficient permissions'));
  const change = { holder: values.held.get()!, permission: kick, before, after: { ...before, value: 1 } };
  const changing = values.change(change);
  expect(values.held.get()!.entries!.get(kick)!.value).toBe(1);
  await changing;
  await vi.waitFor(() => expect(values.held.get()!.entries!.get(kick)).toEqual(before));
  expect(values.done.get()).toEqual([]);
});

test('a refused undo can be tried again, unless the group, channel or person is gone', async () => {
  const { backend, values, read } = start();
  vi.stubGlobal('document', { documentElement: {} });
  values.show(group(6), 'Admins');
  await read();
  const before = values.held.get()!.entries!.get(kick)!;
  const change = { holder: values.held.get()!, permission: kick, before, after: { ...before, value: 1 } };
  await values.change(change);
  const refuse = (kind: string) => {
    backend.answers['permissions:set-value'] = () =>
      Promise.reject(Object.assign(new Error('refused'), { kind }));
  };
  refuse('not-allowed');
  await values.undo();
  expect(values.done.get()).toEqual([[change]]);
  for (const kind of ['group-unknown', 'channel', 'person-unknown']) {
    values.done.set([[change]]);
    refuse(kind);
    await values.undo();
    expect(values.done.get()).toEqual([]);
  }
});

test('copying values does not move the group in the list, and can be undone', async () => {
  const { backend, values, read } = start();
  const list = backend.answers['permissions:list-values']!;
  const valuesOf = async (groupId: number) =>
    JSON.stringify((await list(group(groupId))).sort((a, b) => a.name.localeCompare(b.name)));
  const place = { name: 'i_group_sort_id', mode: 'value' } as const;
  for (const id of [7, 8])
    await backend.answers['permissions:set-value']!({ ...place, subject: group(id), value: id * 10 });
  const more = { name: 'i_new_power', mode: 'value', value: 5 } as const;
  await backend.answers['permissions:set-value']!({ ...more, subject: group(7) });
  const before = await valuesOf(8);
  values.show(group(8), 'Crew');
  await read();
  await values.copyFrom(group(7), () =>
    request('permissions:copy-values', { target: 'server', sourceGroupId: 7, targetGroupId: 8 }),
  );
  await read();
  const valueOf = (name: string) => values.held.get()!.entries!.get(name)?.value;
  await vi.waitFor(() => expect(valueOf('i_new_power')).toBe(5));
  expect(valueOf('i_group_sort_id')).toBe(80);
  await values.undo();
  expect(await valuesOf(8)).toBe(before);
});

test('changes by another administrator are never overwritten without a question', async () => {
  const backend = playBackend();
  vi.stubGlobal('window', { kq: backend.door });
  const asked: Conflict[][] = [];
  let answer = false;
  const values = new Values('c1', undefined, undefined, (_, conflicts) => {
    asked.push(conflicts);
    return Promise.resolve(answer);
  });
  values.show(group(6), 'Admins');
  await vi.waitFor(() => expect(values.held.get()?.entries).toBeTruthy());
  const seen = values.held.get()!.entries!.get(kick)!;
  const now = async () =>
    (await backend.answers['permissions:list-values']!(group(6))).find(({ name }) => name === kick);
  const theirs = (value: number) =>
    backend.answers['permissions:set-value']!({ subject: group(6), name: kick, mode: 'value', value });
  const change = (part: object) =>
    values.change({
      holder: values.held.get()!,
      permission: kick,
      before: seen,
      after: { ...seen, ...part },
    });
  // The page has loaded its values 5 s ago, so they may be outdated.
  vi.spyOn(performance, 'now').mockReturnValue(performance.now() + 5_000);

  await theirs(65);
  await change({ skip: true });
  expect(await now()).toMatchObject({ value: 65, skip: true });
  expect(asked).toEqual([]);

  await change({ value: 60 });
  expect(await now()).toMatchObject({ value: 65, skip: true });
  expect(asked).toEqual([[{ permission: kick, field: 'value', mine: 60, theirs: 65 }]]);
  answer = true;
  await change({ value: 60 });
  expect(await now()).toMatchObject({ value: 60, skip: true });

  answer = false;
  vi.spyOn(performance, 'now').mockReturnValue(performance.now() + 5_000);
  await theirs(70);
  await values.undo();
  expect(await now()).toMatchObject({ value: 70 });
  expect(values.done.get()).toHaveLength(2);
  vi.restoreAllMocks();
});
