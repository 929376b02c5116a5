import { expect, test } from 'vitest';
import { stillBanned } from './addresses';
import { groupBans, patternText, timeLeft } from './bans';
import type { Ban } from './channels';

const ban = (banId: number, by: Partial<Ban>): Ban => ({
  banId,
  reason: 'Too loud',
  durationSeconds: 3600,
  created: 1000,
  invokerUid: 'mira',
  ...by,
});
const grouped = (bans: Ban[]) => groupBans(bans).map((each) => each.bans.map(({ banId }) => banId));

test('bans that were created together for one person are listed as one', () => {
  const ana = [ban(1, { ip: '1.1.1.1' }), ban(2, { hwid: 'a' }), ban(3, { uid: 'ana' })];
  // Banning a person usually creates several bans. Bo has only one, because the server did not know Bo's
  // address and device.
  const bo = [ban(4, { uid: 'bo' })];
  const cem = [ban(5, { hwid: 'c' }), ban(6, { uid: 'cem' })];
  expect(grouped([...cem, ...ana, ...bo])).toEqual([[1, 2, 3], [4], [5, 6]]);
  // Banning a person creates several bans in a fixed order. The ban by identity is the first one. In older
  // versions it was the last one.
  const [dia, eli] = [
    [ban(1, { uid: 'dia' })],
    [ban(2, { uid: 'eli' }), ban(3, { ip: '1.1.1.1' }), ban(4, { name: '^Eli$' })],
  ];
  expect(grouped([...dia!, ...eli!, ban(5, { uid: 'fia' }), ban(6, { hwid: 'f' })])).toEqual([
    [1],
    [2, 3, 4],
    [5, 6],
  ]);

  for (const other of [{ created: 1010 }, { reason: 'Spam' }, { durationSeconds: 0 }, { invokerUid: 'bo' }]) {
    expect(grouped([ban(1, { ip: '1.1.1.1' }), ban(2, { uid: 'ana', ...other })])).toEqual([[1], [2]]);
  }
  expect(
    grouped([ban(1, { ip: '1.1.1.1', created: undefined }), ban(2, { uid: 'ana', created: undefined })]),
  ).toEqual([[1], [2]]);
});

test('a pattern that matches only one name is shown as that name', () => {
  expect(patternText('^gast\\.7$')).toBe('gast.7');
  for (const pattern of ['gast', '^gast.7$', '^(a|b)$', '^gast']) expect(patternText(pattern)).toBe(pattern);
});

test('a ban does not last longer after its reason was changed', () => {
  const hour = ban(1, {}); // created at second 1000, lasts an hour
  expect(timeLeft(hour, 1610)).toBe(3000);
  for (const wrongClock of [0, 9999]) expect(timeLeft(hour, wrongClock)).toBe(3600);
  expect(timeLeft(ban(1, { durationSeconds: 0 }), 1610)).toBe(0);
  expect(timeLeft(ban(1, { durationSeconds: 7 * 86_400 }), 1000 + 3600 * 5.5)).toBe(7 * 86_400 - 3600 * 5);
});

test('the bans that still keep a person out after one was removed are found', () => {
  const ana = [ban(1, { ip: '1.1.1.1' }), ban(2, { uid: 'ana' })];
  // Bo and Ana have the same IP address. Ana's ban already blocks it, so the server has no second ban for
  // this address.
  const bo = [ban(3, { uid: 'bo', reason: 'Spam' })];
  const names = [
    ban(4, { name: '^Bo$', reason: 'Name' }),
    ban(5, { name: 'Ana', reason: 'Name', created: 9 }),
  ];
  const all = groupBans([...ana, ...bo, ...names]);
  const person = { nickname: 'Bo', uniqueId: 'bo', lastIp: '1.1.1.1' };
  const known = { ...person, clientDatabaseId: 3, created: 0, lastConnected: 0, totalConnections: 1 };
  const left = (people: (typeof known)[]) => stillBanned(all, [all[1]!], people).map(({ id }) => id);
  expect(left([known])).toEqual(['1', '4']);
  expect(left([])).toEqual([]);
  expect(stillBanned(all, all, [known])).toEqual([]);
});

test('a hundred thousand bans can be removed at once', () => {
  const all = Array.from({ length: 100_000 }, (_, i) => ({ id: `${i}`, bans: [ban(i, { uid: `${i}` })] }));
  expect(stillBanned(all, all.slice(1), [])).toEqual([]);
});
