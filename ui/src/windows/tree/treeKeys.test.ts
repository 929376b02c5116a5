import { expect, test } from 'vitest';
import { smallServer } from '../../../dev/world';
import { ChannelTree, visibleRows } from '../../stores/channelTree';
import { findByName, selectRange, stillSelected } from './treeKeys';

const tree = new ChannelTree();
tree.replace(smallServer());
const rows = visibleRows(tree, new Set());
const at = (name: string) => rows.findIndex(({ id }) => tree.get(id)!.name === name);

test('typing leads to the next name that begins so, and starts over at the top', () => {
  expect(findByName(tree, rows, at('Mira'), 's')).toBe(at('Spiele'));
  expect(findByName(tree, rows, at('Spiele'), 'sc')).toBe(at('Schach'));
  expect(findByName(tree, rows, at('Schach'), 'sch')).toBe(at('Schach'));
  expect(findByName(tree, rows, at('Vortrag'), 'Jo')).toBe(at('Jonas Weidenfeller'));
  expect(findByName(tree, rows, at('Mira'), 'xyz')).toBe(at('Mira'));
});

test('a range selects the people in it, or the channels between two, in both directions', () => {
  const people = new Set(['u-3', 'u-4', 'u-5']);
  expect(selectRange(tree, rows, at('Aylin'), at('Rasmus'))).toEqual(people);
  expect(selectRange(tree, rows, at('Rasmus'), at('Aylin'))).toEqual(people);
  expect(selectRange(tree, rows, at('Vortrag'), at('Vortrag'))).toEqual(new Set(['ch-7']));
  expect(selectRange(tree, rows, at('Schach'), at('Lobby'))).toEqual(
    new Set(['ch-2', 'ch-3', 'ch-4', 'ch-5']),
  );
});

test('who goes out of sight is no longer selected', () => {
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
