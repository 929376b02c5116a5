import { expect, test } from 'vitest';
import { channel, client, server } from '../../dev/world';
import { landingAfter, landingAt, lineOf } from './channelMoves';
import { ChannelTree, expandedRows } from './channelTree';

const tree = new ChannelTree();
tree.replace([
  server('Server', [
    channel(1, 'Hall', [client(1, 1, 'Ana')]),
    channel(2, '---', [], ['spacer']),
    channel(3, 'Games', [client(2, 3, 'Bo'), channel(4, 'Chess', [], [], 3), channel(5, 'Go', [], [], 3)]),
    channel(6, 'Attic'),
  ]),
]);
const rows = expandedRows(tree, new Set());
const at = (name: string) => rows.findIndex(({ id }) => tree.get(id)?.name === name);

test('dragged channels land where the pointer is, and a line or a frame shows it', () => {
  const cases: [
    row: string,
    part: number,
    moving: string,
    landing: string,
    line?: [above: string, depth: number],
  ][] = [
    ['Attic', 0.1, 'ch-1', 'before ch-6', ['Attic', 1]],
    ['Attic', 0.5, 'ch-1', 'into ch-6'],
    ['Attic', 0.9, 'ch-1', 'after ch-6', ['', 1]],
    // the channels inside an expanded channel are shown below its row, so a channel that is dropped there
    // moves into the expanded channel
    ['Games', 0.9, 'ch-1', 'into ch-3'],
    ['Bo', 0.9, 'ch-1', 'into ch-3'],
    ['Ana', 0.1, 'ch-6', 'after ch-1', ['---', 1]],
    ['Go', 0.9, 'ch-1', 'after ch-5', ['Attic', 2]],
    ['---', 0.4, 'ch-1', 'before ch-2', ['---', 1]],
    ['---', 0.6, 'ch-1', 'after ch-2', ['Games', 1]],
    ['Server', 0.5, 'ch-6', 'before ch-1', ['Hall', 1]],
    ['', 0, 'ch-1', 'after ch-6', ['', 1]],
    ['Chess', 0.5, 'ch-3', ''], // a channel cannot move into itself
    ['Games', 0.1, 'ch-3', ''],
  ];
  for (const [row, part, moving, wanted, line] of cases) {
    const landing = landingAt(tree, rows, new Set([moving]), row ? at(row) : rows.length, part);
    expect(landing ? `${landing.mode} ${landing.target}` : '', `${row} ${part}`).toBe(wanted);
    const seen = landing && lineOf(rows, landing);
    expect(seen, `${row} ${part}`).toEqual(
      line ? { index: line[0] ? at(line[0]) : rows.length, depth: line[1] } : null,
    );
  }
});

test('without a mouse, channels move step by step', () => {
  const step = (moving: string[], way: 'up' | 'down' | 'in' | 'out') => {
    const landing = landingAfter(tree, moving, way);
    return landing ? `${landing.mode} ${landing.target}` : '';
  };
  expect(step(['ch-3', 'ch-2'], 'up')).toBe('before ch-1');
  expect(step(['ch-2', 'ch-3'], 'down')).toBe('after ch-6');
  expect(step(['ch-6'], 'down')).toBe('');
  expect(step(['ch-6'], 'in')).toBe('after ch-5');
  expect(step(['ch-5'], 'in')).toBe('into ch-4');
  expect(step(['ch-3'], 'in')).toBe('');
  expect(step(['ch-4'], 'out')).toBe('after ch-3');
  expect(step(['ch-1'], 'out')).toBe('');
  expect(step(['ch-4', 'ch-6'], 'up')).toBe('');
});
