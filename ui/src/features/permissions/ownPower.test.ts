import { expect, test } from 'vitest';
import { isLastGrant, isOwnLoss } from './ownPower';
import { type Entry, unset } from './values';

const power = 'i_permission_modify_power';
const group = { kind: 'server-group', groupId: 6 } as const;
const person = { kind: 'client', clientDatabaseId: 2 } as const;
const of = (value?: number, more: Partial<Entry> = {}): Entry => ({ ...unset, value, ...more });

// The user has a power of 75.
test.each<[string, boolean, typeof group | typeof person, Entry, Entry]>([
  ['7 instead of 75', true, group, of(75), of(7)],
  ['none at all', true, group, of(75), of()],
  ['more than before', false, group, of(75), of(80)],
  ['without a limit', false, group, of(75), of(-1)],
  ['the 20 of a group that another one outdoes', false, group, of(20), of(7)],
  ['the same, negated', true, group, of(20), of(20, { negated: true })],
  ['a value of his own that overrules his groups', true, person, of(), of(7)],
  ['which goes again', false, person, of(7), of()],
  ['a higher power than his to change it', true, group, of(75, { granted: 75 }), of(75, { granted: 100 })],
])('who takes his own power is asked: %s', (_, isLoss, subject, before, after) => {
  const change = { holder: { subject, name: '' }, permission: power, before, after };
  const isPower = (permission: string) => (permission === power ? 75 : 0);
  expect(isOwnLoss(change, true, isPower)).toBe(isLoss);
  const isOnlyGrant = before.granted !== after.granted;
  expect(isOwnLoss(change, false, isPower)).toBe(isOnlyGrant);
  expect(isOwnLoss({ ...change, permission: 'i_client_kick_power' }, true, isPower)).toBe(isOnlyGrant);
});

test('who takes from himself the sight of permissions is asked', () => {
  const change = {
    holder: { subject: group, name: '' },
    permission: 'b_virtualserver_servergroup_permission_list',
  };
  expect(isOwnLoss({ ...change, before: of(1), after: of(0) }, true, () => 1)).toBe(true);
  expect(isOwnLoss({ ...change, before: of(0), after: of(1) }, true, () => 1)).toBe(false);
});

// The user has a power of 60 over groups.
test.each([
  ['more than he has', true, 75],
  ['as much as he has', false, 60],
  ['none', false, undefined],
])('who takes a group out of his own reach is asked: %s', (_, isLoss, needed) => {
  const change = { holder: { subject: group, name: '' }, permission: 'i_group_needed_modify_power' };
  const powerOf = (permission: string) => (permission === 'i_group_modify_power' ? 60 : 0);
  expect(isOwnLoss({ ...change, before: of(50), after: of(needed) }, false, powerOf)).toBe(isLoss);
});

test('a grant that goes is the last one unless somebody else gives the same', () => {
  const kick = 42;
  const grantOf = (type: number, id1: number, more = {}) => ({
    ...{ type, id1, id2: 0, permissionId: kick, value: 75, negated: false, skip: false, granted: true },
    ...more,
  });
  const change = {
    ...{ holder: { subject: group, name: '' }, permission: 'i_client_kick_from_server_power' },
    ...{ before: of(75, { granted: 75 }), after: of() },
  };
  const own = grantOf(0, 6);
  expect(isLastGrant(change, kick, [own])).toBe(true);
  expect(isLastGrant(change, kick, [own, grantOf(0, 7)])).toBe(false);
  expect(isLastGrant(change, kick, [own, grantOf(3, 1, { id2: 6 })])).toBe(false);
  expect(isLastGrant(change, kick, [own, grantOf(0, 7, { permissionId: 43 })])).toBe(true);
  expect(isLastGrant(change, kick, [own, grantOf(0, 7, { granted: false })])).toBe(true);
  expect(isLastGrant({ ...change, after: of(undefined, { granted: 75 }) }, kick, [own])).toBe(false);
});
