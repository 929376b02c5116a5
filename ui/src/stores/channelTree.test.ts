import { expect, test, vi } from 'vitest';
import * as world from '../../dev/world';
import { ChannelTree, expandedRows } from './channelTree';

const nobody = new Set<string>();
const names = (tree: ChannelTree, collapsed = nobody) =>
  expandedRows(tree, collapsed).map(({ id, depth }) => `${depth} ${tree.get(id)!.name}`);

function smallTree(): ChannelTree {
  const tree = new ChannelTree();
  tree.replace([
    world.server('S', [
      world.channel(1, 'Lobby', [world.client(1, 1, 'Me', ['self']), world.client(2, 1, 'Ana')]),
      world.channel(2, 'Games', [world.channel(3, 'Chess', [], [], 2)]),
    ]),
  ]);
  return tree;
}

test('rows stand in the order of the tree, and collapsed channels hide what is below', () => {
  const tree = smallTree();
  expect(names(tree)).toEqual(['0 S', '1 Lobby', '2 Me', '2 Ana', '1 Games', '2 Chess']);
  expect(names(tree, new Set(['ch-1']))).toEqual(['0 S', '1 Lobby', '1 Games', '2 Chess']);
  expect(tree.channels().map(({ name }) => name)).toEqual(['Lobby', 'Games', 'Chess']);
});

test('when somebody talks, only their row is updated', () => {
  const tree = smallTree();
  const [ana, me, shape] = [vi.fn(), vi.fn(), vi.fn()];
  tree.watch('u-2', ana);
  tree.watch('u-1', me);
  tree.shape.subscribe(shape);
  tree.talk({ clientId: 2, talking: true, whispering: true });
  tree.talk({ clientId: 2, talking: true, whispering: false });
  tree.talk({ clientId: 99, talking: true, whispering: false });
  expect(tree.client('u-2')).toMatchObject({ flags: ['talking'], meta: { talking: true } });
  expect([ana, me, shape].map((each) => each.mock.calls.length)).toEqual([2, 0, 0]);
});

test('other people count as talking until they stop or leave', () => {
  const tree = smallTree();
  const talk = (clientId: number, talking: boolean) => tree.talk({ clientId, talking, whispering: false });
  talk(1, true);
  expect([...tree.talking.get()]).toEqual([]);
  talk(2, true);
  expect([...tree.talking.get()]).toEqual(['u-2']);
  talk(2, false);
  expect([...tree.talking.get()]).toEqual([]);
  talk(2, true);
  tree.patch({ changed: [], removed: ['u-2'] });
  expect([...tree.talking.get()]).toEqual([]);
});

test('a patch moves people, removes those who have left, and may be applied twice', () => {
  const tree = smallTree();
  const patch = {
    changed: [
      { ...tree.channel('ch-1')!, children: [] },
      { ...tree.channel('ch-3')!, children: ['u-1'] },
      world.client(1, 3, 'Me', ['self']),
    ],
    removed: ['u-2'],
  };
  tree.patch(patch);
  const shape = tree.shape.get();
  tree.patch(patch);
  expect(names(tree)).toEqual(['0 S', '1 Lobby', '1 Games', '2 Chess', '3 Me']);
  expect(tree.get('u-2')).toBeUndefined();
  expect(tree.self.get()?.parentId).toBe('ch-3');
  expect(tree.shape.get()).toBe(shape);
});

test('patches that arrive before the whole tree are not lost', () => {
  const tree = new ChannelTree();
  tree.patch({ changed: [world.client(1, 1, 'New name', ['self'])], removed: [] });
  tree.replace([world.server('S', [world.channel(1, 'Lobby', [world.client(1, 1, 'Old name', ['self'])])])]);
  expect(tree.self.get()?.name).toBe('New name');
});
