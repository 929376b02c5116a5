import { expect, test } from 'vitest';
import { isLastGrant, losesOwnPower } from './ownPower';
import { type Entry, unset } from './values';

const power = 'i_permission_modify_power';
const group = { kind: 'server-group', groupId: 6 } as const;
const person = { kind: 'client', clientDatabaseId: 2 } as const;
const of = (value?: number, more: Partial<Entry> = {}): Entry => ({ ...unset, value, ...more });

// The user's power to change permissions is 75.
test.each<[string, boolean, typeof group | typeof person, Entry, Entry]>([
  ['7 instead of 75', true, group, of(75), of(7)],
  ['none at all', true, group, of(75), of()],
  ['more than before', false, group, of(75), of(80)],
  ['without a limit', false, group, of(75), of(-1)],
  ['less in a group whose value did not count', false, group, of(20), of(7)],
  ['the same value, negated', true, group, of(20), of(20, { negated: true })],
  ['a personal value that overrules the groups', true, person, of(), of(7)],
  ['the removal of that personal value', false, person, of(7), of()],
  ['a grant beyond the power of the user', true, group, of(75, { granted: 75 }), of(75, { granted: 100 })],
])('users are asked before they lose power: %s', (_, isLoss, subject, before, after) => {
  const change = { holder: { subject, name: '' }, permission: power, before, after };
  const isPower = (permission: string) => (permission === power ? 75 : 0);
  expect(losesOwnPower(change, true, isPower)).toBe(isLoss);
  const isOnlyGrant = before.granted !== after.granted;
  expect(losesOwnPower(change, false, isPower)).toBe(isOnlyGrant);
  expect(losesOwnPower({ ...change, permission: 'i_client_kick_power' }, true, isPower)).toBe(isOnlyGrant);
});

test('users are asked before they lose the right to see permissions', () => {
  const change = {
    holder: { subject: group, name: '' },
    permission: 'b_virtualserver_servergroup_permission_list',
  };
  expect(losesOwnPower({ ...change, before: of(1), after: of(0) }, true, () => 1)).toBe(true);
  expect(losesOwnPower({ ...change, before: of(0), after: of(1) }, true, () => 1)).toBe(false);
});

// The user's power to change groups is 60.
test.each([
  ['it takes more power than the user has', true, 75],
  ['it takes as much power as the user has', false, 60],
  ['it takes no power', false, undefined],
])('users are asked before they can no longer change a group: %s', (_, isLoss, needed) => {
  const change = { holder: { subject: group, name: '' }, permission: 'i_group_needed_modify_power' };
  const powerOf = (permission: string) => (permission === 'i_group_modify_power' ? 60 : 0);
  expect(losesOwnPower({ ...change, before: of(50), after: of(needed) }, false, powerOf)).toBe(isLoss);
});

test('a removed grant is the last one unless another source gives the same', () => {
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
