import { expect, test } from 'vitest';
import * as world from '../../../dev/world';
import { ChannelTree } from '../../stores/channelTree';
import { channelsByPath, inviteLink, reachWarning } from './link';

test('an invitation leads to the server, or into a channel of it', () => {
  const tree = new ChannelTree();
  const chess = world.channel(2, 'Chess & Co', [], [], 1);
  const clans = ['A', 'B'].map((clan, i) =>
    world.channel(4 + i, `Clan ${clan}`, [world.channel(6 + i, 'Lobby', [], [], 4 + i)]),
  );
  tree.replace([
    world.server('S', [world.channel(1, 'Games', [chess]), world.channel(3, '9/11', []), ...clans]),
  ]);
  const link = (id?: string) =>
    inviteLink({ address: 'harbour.example:9988', tree }, id ? tree.channel(id) : undefined);
  expect([link(), link('ch-2'), link('ch-3')]).toEqual([
    'tkqserver://harbour.example:9988',
    'tkqserver://harbour.example:9988?channel=Games%2FChess%20%26%20Co',
    'tkqserver://harbour.example:9988?channel=%2F3',
  ]);
  expect(inviteLink({ address: '2001:db8::1', tree })).toBe('tkqserver://[2001:db8::1]');
  for (const [way, ...found] of [
    ['Games/Chess & Co', 'ch-2'],
    ['/3', 'ch-3'],
    ['/1', 'ch-1'],
    ['chess & co', 'ch-2'],
    ['9/11', 'ch-3'],
    ['2', 'ch-2'],
    ['clan b/lobby', 'ch-7'],
    ['Lobby', 'ch-6', 'ch-7'],
    ['Chess'],
    ['/9'],
  ])
    expect(
      channelsByPath(tree, way!).map(({ id }) => id),
      way,
    ).toEqual(found);
});

test('the user is told if a link works only on this computer or in their own network', () => {
  const tree = new ChannelTree();
  for (const [says, ...addresses] of [
    ['invite.onlyHere', 'Localhost:9988', '127.0.0.1', '::1'],
    ['invite.onlyHome', '10.0.0.7', '192.168.1.20:9988', '172.20.0.1', 'fd12::7', '[fe80::1]:9988'],
    [undefined, '10.example', '172.32.0.1', '192.0.2.1:10', '2001:db8::1', 'fd.example'],
  ])
    for (const address of addresses)
      expect(reachWarning(inviteLink({ address: address!, tree })), address).toBe(says);
});
