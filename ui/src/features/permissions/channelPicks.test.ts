import { expect, test } from 'vitest';
import { foundPicks } from './channelPicks';

test('a search for channels puts exact matches before others, names their parents, and keeps chosen channels', () => {
  const pick = (id: string, name: string, above?: string) => ({ id, name, above, icon: null, depth: 1 });
  const picks = [
    pick('1', 'Room 10', 'Chess'),
    pick('2', 'Room 1', 'Chess'),
    pick('3', 'Room 1', 'Skat'),
    pick('4', 'Lobby'),
  ];
  const found = foundPicks(picks, ' room 1', new Set(['1', '4']));
  expect(found.map(({ id, detail }) => [id, detail])).toEqual([
    ['4', undefined],
    ['2', 'Chess'],
    ['3', 'Skat'],
    ['1', 'Chess'],
  ]);
});
