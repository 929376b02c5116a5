// Speech reaches the listener with a short delay and without gaps.
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { test } from 'node:test';
import { converse, twoPeople } from './conversation.mjs';
import { findSaying, sayings, speech } from './sound.mjs';

const words = `hello world people hear each other clearly stop yes no maybe later six seven eight thank you please
  who what where listen today tomorrow window garden summer winter coffee apple`.split(/\s+/);

test('speech arrives soon and whole', async (t) => {
  await twoPeople(t);
  const [said, heard] = await converse(speech(words));
  const found = sayings(said).map((saying) => findSaying(said, heard, saying));
  const delays = found.map(({ delay }) => delay).sort((a, b) => a - b);
  const percentile = (share) => delays[Math.floor((delays.length - 1) * share)];
  t.diagnostic(`mouth to ear: ${percentile(0.5)} ms in the median, ${percentile(0.95)} ms for 95 of 100 words`);

  assert.equal(found.length, words.length);
  assert.equal(sayings(heard).length, words.length, 'words heard');
  assert.ok(found.every(({ likeness }) => likeness > 0.75), JSON.stringify(found));
  assert.ok(percentile(0.5) < 170, `median ${percentile(0.5)} ms`);
  assert.ok(percentile(0.95) < 200, `95 of 100 ${percentile(0.95)} ms`);

  // A program can ask PipeWire to be woken at short intervals. PipeWire then wakes all other programs as often, and
  // they lose sound. So our program must ask for long intervals.
  if (process.env.KQ_SOUND === 'pipewire') {
    const streams = execFileSync('pactl', ['list', 'sink-inputs'], { encoding: 'utf8' });
    const turns = [...streams.matchAll(/node\.latency = "(\d+)\/48000"/g)].map(([, samples]) => Number(samples));
    assert.ok(turns.length === 2 && turns.every((samples) => samples >= 512), streams);
  }
});
