import { expect, test } from 'vitest';
import { effectiveValues } from './effective';

type Given = [type: number, value: number, flags?: 'negated' | 'skip'];
const [group, own, channel, channelGroup, ownInChannel] = [0, 1, 2, 3, 4];

test.each<[string, Given[], number]>([
  [
    'the highest of the groups',
    [
      [group, 10],
      [group, 75],
      [group, 20],
    ],
    1,
  ],
  [
    'a negated one, however low',
    [
      [group, 75],
      [group, 10, 'negated'],
      [group, 5],
    ],
    1,
  ],
  [
    'the lowest of the negated',
    [
      [group, 30, 'negated'],
      [group, 10, 'negated'],
      [group, 5],
    ],
    1,
  ],
  [
    'the personal value before the groups',
    [
      [group, 75],
      [own, 0],
    ],
    1,
  ],
  [
    'the channel group before the channel',
    [
      [group, 75],
      [channel, 3],
      [channelGroup, 2],
    ],
    2,
  ],
  [
    'nothing of the channel when a group skips it',
    [
      [group, 75],
      [group, 5, 'skip'],
      [channelGroup, 2],
    ],
    0,
  ],
  [
    'the personal value decides whether the channel counts',
    [
      [group, 75, 'skip'],
      [own, 5],
      [channel, 2],
    ],
    2,
  ],
  [
    'the personal value in the channel before everything',
    [
      [own, 75, 'skip'],
      [channelGroup, 2],
      [ownInChannel, 1],
    ],
    2,
  ],
])('the value that counts: %s', (_, given, winner) => {
  const overview = given.map(([type, value, flags], i) => ({
    type,
    id1: 100 + i,
    id2: 100 + i,
    permissionId: 4,
    value,
    negated: flags === 'negated',
    skip: flags === 'skip',
    granted: false,
  }));
  // A grant only says who may change the permission. It is not a value that the person has.
  const grant = { ...overview[0]!, type: ownInChannel, value: 99, granted: true };
  const kinds = ['server-group', 'client', 'channel', 'channel-group', 'client-channel'];
  const { value, from, all } = effectiveValues([grant, ...overview.reverse()]).get(4)!;
  expect([value, from.kind]).toEqual([given[winner]![1], kinds[given[winner]![0]]]);
  expect(all).toHaveLength(given.length);
});
