import { expect, test } from 'vitest';
import * as world from '../../../dev/world';
import { ChannelTree } from '../../stores/channelTree';
import { linkedPerson } from './linkedPerson';

test('a link leads to the person it was made for, even if somebody else has their client id by now', () => {
  const tree = new ChannelTree();
  const person = (id: number, name: string, uid: string) => world.client(id, 1, name, [], { uid });
  tree.replace([
    world.server('S', [
      world.channel(1, 'Lobby', [person(2, 'Ana', 'ana'), person(3, 'Ana here too', 'ana')]),
    ]),
  ]);
  const name = (clientId: number, uid: string) => linkedPerson(tree, { clientId, uid })?.meta.nickname;
  expect(name(3, 'ana')).toBe('Ana here too');
  expect(name(9, 'ana')).toMatch('Ana');
  expect(name(2, 'bob')).toBeUndefined();
});
