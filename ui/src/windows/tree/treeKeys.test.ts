import { expect, test } from 'vitest';
import { smallServer } from '../../../dev/world';
import { ChannelTree, visibleRows } from '../../stores/channelTree';
import { findByName, selectRange } from './treeKeys';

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
