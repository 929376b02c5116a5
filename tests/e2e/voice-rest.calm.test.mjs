// In a long silence the program closes the streams of the microphone and the loudspeaker. The first word after the
// silence must still arrive quickly and complete.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { converse, twoPeople } from './conversation.mjs';
import { findSaying, sayings, speech } from './sound.mjs';

test('speech after a silence arrives soon and whole', async (t) => {
  await twoPeople(t);
  const words = speech(['hello', 'world', 'people', 'hear', 'each'], 5500);
  const [said, heard] = await converse(Buffer.concat([Buffer.alloc(2 * 48 * 5500), words]));
  const found = sayings(said).map((saying) => findSaying(said, heard, saying));
  t.diagnostic(`after a silence: ${found.map(({ delay }) => delay).join(', ')} ms`);
  assert.equal(found.length, 5);
  assert.ok(found.every(({ likeness }) => likeness > 0.75), JSON.stringify(found));
  assert.ok(found.filter(({ delay }) => delay < 200).length >= 4, JSON.stringify(found));
});
