// Two people spend an evening on a busy server with a bad connection: scripts/soak MINUTES
import assert from 'node:assert/strict';
import { readFileSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { say, startPerson } from './people.mjs';
import { allocated, family, isRunning, processorTime } from './processes.mjs';
import { until } from './program.mjs';
import { startServer } from './server.mjs';

const minutes = Number(process.env.KQ_SOAK_MINUTES || 2);
const median = (values) => [...values].sort((a, b) => a - b)[values.length >> 1];

// Records the memory of all processes of a program every two seconds, until the returned function is called.
function watch({ name, program }) {
  const processes = family(program.child.pid).map((id, i) => ({
    id,
    name: i === 0 ? name : `${name}, helper ${i}`,
    memory: [],
    begin: processorTime(id),
  }));
  const start = performance.now();
  const look = () => processes.forEach((each) => each.memory.push(allocated(each.id) / 2 ** 20));
  const timer = setInterval(look, 2000).unref();
  return () => {
    clearInterval(timer);
    const seconds = (performance.now() - start) / 1000;
    const tenth = (values, i) => values.slice((i * values.length) / 10, ((i + 1) * values.length) / 10);
    return processes.map((each) => ({
      ...each,
      runs: isRunning(each.id),
      load: Math.round(((processorTime(each.id) - each.begin) / seconds) * 100),
      curve: Array.from({ length: 10 }, (_, i) => Math.round(median(tenth(each.memory, i)))),
    }));
  };
}

test(`${minutes} minutes on a busy server`, async (t) => {
  const server = await startServer(t, '--people', '30', '--talkers', '50', '--loss', '2');
  const [tamara, robin] = [await startPerson(t, 'Tamara'), await startPerson(t, 'Robin')];
  const connect = async (person) => assert.equal(await person.connect(server.address), 'connected');
  await connect(tamara);
  await connect(robin);

  // Fills the conversation up to its size limit before the long part of the test. If the memory still grows after
  // that, there is a leak. The two people write in turns: each message then has its own header and needs the most
  // memory.
  await t.test('a flood of messages, each with a picture of its own, leaves nothing behind in the backend', async () => {
    const backends = () => [tamara, robin].map(({ program }) => allocated(program.child.pid) / 2 ** 20);
    const before = backends();
    for (let line = 0; line < 600; ++line) {
      const writer = line % 2 ? robin : tamara;
      await writer.ask('chat:send-message', { channelId: 'ch-1', text: `Earlier this evening, line ${line}` });
      await writer.page.evaluate(() => new Promise(requestAnimationFrame));
    }
    const grown = backends().map((now, i) => Math.round(now - before[i]));
    t.diagnostic(`the flood: ${grown.join(' and ')} MB more`);
    // Sometimes a backend uses 8 MB more, however many messages there were. A leak would be hundreds.
    assert.ok(Math.max(...grown) < 24, `${grown.join(' and ')} MB more`);
  });

  const finish = [tamara, robin, { name: 'The server', program: server }].map(watch);
  const end = performance.now() + minutes * 60_000;
  for (let round = 1; performance.now() < end; ++round) {
    await say(tamara, robin, ['hello', 'tomorrow']);
    await tamara.ask('chat:send-message', { channelId: 'ch-1', text: `Round ${round}` });
    await robin.reads(`Tamara: Round ${round}`);
    if (round % 3) continue;
    await robin.ask('connection:disconnect');
    await tamara.misses('Robin');
    await connect(robin);
    await tamara.sees('Robin');
  }

  await t.test('when nobody talks no light is on', async () => {
    // After this request the server sends nothing for 15 seconds, not even the answer to the request. So the test
    // ignores the error. Meanwhile the programs must show nobody as talking.
    tamara.ask('chat:send-message', { channelId: 'server', text: '!silence 15' }).catch(() => {});
    for (const { people } of [tamara, robin])
      await until('dark lights', async () => (await people()).every(({ flags }) => !flags.includes('talking')));
  });

  await t.test('all processes are well', () => {
    for (const each of finish.flatMap((stop) => stop())) {
      t.diagnostic(`${each.name}: ${each.load} % of a processor, MB: ${each.curve.join(' ')}`);
      assert.ok(each.runs, `${each.name} has ended`);
      const [before, after] = [each.curve.slice(3, 6), each.curve.slice(7)].map(median);
      // Caches fill up in the first minutes, so a short run can only detect a large leak.
      const allowed = before + (minutes < 10 ? 20 : 4);
      assert.ok(after < allowed, `${each.name} grows: ${each.curve.join(' ')}`);
    }
  });

  await t.test('no log speaks of an error', () => {
    for (const { program } of [tamara, robin])
      for (const file of readdirSync(join(program.home, 'kq/logs')))
        assert.doesNotMatch(readFileSync(join(program.home, 'kq/logs', file), 'utf8'), /\[(WARN|ERROR)\](?!.*remote debugging).*/i);
  });
});
