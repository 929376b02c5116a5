import { expect, test, vi } from 'vitest';
import { playBackend } from '../../../dev/playedBackend';
import { unset, Values } from './values';

const group = (groupId: number) => ({ kind: 'server-group', groupId }) as const;
const kick = 'i_client_kick_from_server_power';

function start() {
  const backend = playBackend();
  vi.stubGlobal('window', { kq: backend.door });
  const values = new Values('c1');
  const sent = () =>
    backend.calls
      .filter(({ channel }) => channel !== 'permissions:list-values')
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
    // Some answers come while he is clicking.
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

test('a change sends only what has changed, and is undone also when somebody else is shown', async () => {
  const { backend, values, sent, read } = start();
  values.show(group(7), 'Guest');
  await read();
  const holder = { subject: group(7), name: 'Guest' };
  const first = { ...unset, value: 20 };
  const second = { ...first, granted: 50 };
  await values.change({ holder, permission: 'i_new_power', before: unset, after: first });
  await values.change({ holder, permission: 'i_new_power', before: first, after: second });
  expect(sent()).toEqual(['permissions:set-value', 'permissions:set-value']);
  values.show(group(8), 'Others');
  await values.undo();
  await values.undo();
  expect(sent().slice(2)).toEqual(['permissions:remove-value', 'permissions:remove-value']);
  expect(values.done.get()).toEqual([]);
  const left = await backend.answers['permissions:list-values']!(group(7));
  expect(left.find(({ name }) => name === 'i_new_power')).toBeUndefined();
});

test('what the server refuses is shown as it was', async () => {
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
