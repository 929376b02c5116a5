import { expect, test } from 'vitest';
import * as world from '../../../dev/world';
import { ChannelTree } from '../../stores/channelTree';
import { channelAt, inviteLink } from './link';

test('an invitation leads to the server, or into a channel of it', () => {
  const tree = new ChannelTree();
  const chess = world.channel(2, 'Chess & Co', [], [], 1);
  tree.replace([world.server('S', [world.channel(1, 'Games', [chess]), world.channel(3, '9/11', [])])]);
  const link = (id?: string) =>
    inviteLink({ address: 'harbour.example:9988', tree }, id ? tree.channel(id) : undefined);
  expect([link(), link('ch-2'), link('ch-3')]).toEqual([
    'tkqserver://harbour.example:9988',
    'tkqserver://harbour.example:9988?channel=Games%2FChess%20%26%20Co',
    'tkqserver://harbour.example:9988?channel=%2F3',
  ]);
  expect(inviteLink({ address: '2001:db8::1', tree })).toBe('tkqserver://[2001:db8::1]');
  const ways = ['Games/Chess & Co', '/3', '/1', 'chess & co', '9/11', '2', 'Chess', '/4'];
  const found = ways.map((way) => channelAt(tree, way)?.id);
  expect(found).toEqual(['ch-2', 'ch-3', 'ch-1', 'ch-2', 'ch-3', 'ch-2', undefined, undefined]);
});
