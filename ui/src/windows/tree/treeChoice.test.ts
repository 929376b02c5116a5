import { expect, test } from 'vitest';
import { smallServer } from '../../../dev/world';
import { ChannelTree, rootId, expandedRows } from '../../stores/channelTree';
import { goTogether, selectRange, stillSelected } from './treeChoice';

const tree = new ChannelTree();
tree.replace(smallServer());
const rows = expandedRows(tree, new Set());
const at = (name: string) => rows.findIndex(({ id }) => tree.get(id)!.name === name);

test('a range selects the people in it, or the channels if it goes from one channel to another', () => {
  const people = new Set(['u-3', 'u-4', 'u-5']);
  expect(selectRange(tree, rows, at('Aylin'), at('Rasmus'))).toEqual(people);
  expect(selectRange(tree, rows, at('Rasmus'), at('Aylin'))).toEqual(people);
  expect(selectRange(tree, rows, at('Vortrag'), at('Vortrag'))).toEqual(new Set(['ch-7']));
  expect(selectRange(tree, rows, at('Schach'), at('Lobby'))).toEqual(
    new Set(['ch-2', 'ch-3', 'ch-4', 'ch-5']),
  );
});

test('people can be selected together, and so can channels, but never both, and the server only alone', () => {
  const together = (id: string, other: string) => goTogether(tree, id, other);
  expect([together('u-3', 'u-4'), together('ch-2', 'ch-7')]).toEqual([true, true]);
  expect([together('u-3', 'ch-7'), together('ch-7', rootId), together(rootId, 'u-3')]).not.toContain(true);
});

test('a person who moves out of sight is no longer selected', () => {
  const selected = new Set(['u-3', 'u-4', 'ch-7']);
  const homes = new Map(['u-3', 'u-4'].map((id) => [id, tree.client(id)!.parentId]));
  const left = (inSight: [number, number], shown = rows, from = homes) =>
    stillSelected(tree, shown, selected, from, inSight);
  expect(left([0, 0])).toBe(selected);
  const moved = new Map([...homes, ['u-3', 'ch-99']]);
  const place = rows.findIndex(({ id }) => id === 'u-3');
  expect(left([place, place], rows, moved)).toBe(selected);
  expect(left([place + 1, place + 9], rows, moved)).toEqual(new Set(['u-4', 'ch-7']));
  const collapsed = rows.filter(({ id }) => id !== 'u-4');
  expect(left([0, 99], collapsed)).toEqual(new Set(['u-3', 'ch-7']));
});
