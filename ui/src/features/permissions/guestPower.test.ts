import { expect, test } from 'vitest';
import { givesTakeoverPower, riskOfGroup } from './guestPower';
import { unset } from './values';

const power = 'i_permission_modify_power';

test.each<[string, boolean, string, number | undefined, number | undefined]>([
  ['a first one', true, power, undefined, 20],
  ['a higher one', true, power, 20, 75],
  ['one without a limit', true, power, 75, -1],
  ['a lower one', false, power, -1, 75],
  ['none', false, power, 75, undefined],
  ['all at once', true, 'b_permission_modify_power_ignore', 0, 1],
  ['to add members, also oneself, to stronger groups', true, 'i_group_member_add_power', 0, 75],
  ['another power', false, 'i_client_kick_from_server_power', 0, 75],
])('whether a change gives power over permissions: %s', (_, isGift, permission, before, after) => {
  const holder = { subject: { kind: 'server-group', groupId: 8 }, name: '' } as const;
  const of = (value?: number) => ({ ...unset, value });
  expect(givesTakeoverPower({ holder, permission, before: of(before), after: of(after) })).toBe(isGift);
});

test('the warning about a group names its most dangerous power', () => {
  const members = 'i_group_member_add_power';
  const [none, less, more, both] = [['b_other'], [members], [power], [members, power]].map((each) =>
    riskOfGroup('Guest', each),
  );
  expect(none).toBeUndefined();
  expect(less).toBeTruthy();
  expect(both).toBe(more);
  expect(both).not.toBe(less);
});
