// Two people talk while packets are lost or late, or while the network fails for some seconds.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { converse, twoPeople } from './conversation.mjs';
import { ipc } from './program.mjs';
import { findSaying, sayings, speech } from './sound.mjs';

const sentence = `When the sunlight strikes raindrops in the air, they act as a prism and form a rainbow, and people
  look for it all over the world, in every season and in every kind of weather.`;

test('a bad network does not tear a sentence apart', async (t) => {
  // The test server loses and delays packets in both directions: from the speaker to the server, and from the server
  // to the listener.
  const { speaker } = await twoPeople(t, '--loss', '3', '--jitter', '15');
  const [said, heard] = await converse(speech([sentence]));
  const [[first, last]] = sayings(said);
  const { delay, likeness } = findSaying(said, heard, [first, last]);
  const shift = Math.round(said.start - heard.start) + delay;
  const isQuiet = ({ levels }, from, to) => levels.subarray(from, to).every((level) => level < 0.003);
  // Finds the longest gap: a time in which the speaker talks but the listener hears nothing. Late packets may shift
  // the speech a little. So the test ignores all moments close to a pause of the speaker.
  let hole = 0;
  let longest = 0;
  for (let ms = first; ms + 10 < last; ms += 10) {
    const pause = Array.from({ length: 12 }, (_, i) => ms + (i - 6) * 10).some((at) => isQuiet(said, at, at + 10));
    hole = !pause && isQuiet(heard, ms + shift, ms + shift + 10) ? hole + 10 : 0;
    longest = Math.max(longest, hole);
  }
  t.diagnostic(`longest hole ${longest} ms, likeness ${likeness.toFixed(2)}`);
  assert.ok(longest <= 40, `a hole of ${longest} ms`);

  // The network fails for two seconds in the middle of the sentence.
  const conversation = converse(speech([sentence]));
  await sleep(3000);
  ipc(speaker, 'chat:send-message', { channelId: 'server', text: '!silence 2' });
  const parts = sayings((await conversation)[1]);
  assert.equal(parts.length, 2);
  const [[, gone], [back]] = parts;
  assert.ok(back - gone < 2500, `back after ${back - gone} ms`);
});
