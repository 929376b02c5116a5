// Measures the running program for the benchmarks, optionally with COUNT small plugins:
//   node measure.mjs [--plugins COUNT] start | requests COUNT | memory | processor TALKERS | plugins | call HOW SHARE
// Prints a single number:
//   start      seconds until the first page shows something
//   requests   seconds for all requests
//   memory     bytes when idle
//   processor  percent of one core in a channel with that many talkers
//   plugins    seconds from the first page until all plugins run
//   call       seconds in which this share of a plugin's calls is answered; HOW is "free" or "blocking"
import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { parseArgs } from 'node:util';
import { family, memory, processorTime } from './processes.mjs';
import { ipc, startProgram, until } from './program.mjs';
import { startServer } from './server.mjs';

const { values: options, positionals } = parseArgs({
  options: { plugins: { type: 'string', default: '0' } },
  allowPositionals: true,
});
const [what, ...values] = positionals;

const script = `
import fs from 'fs';
let ctx;
export const activate = (context) => void (ctx = context);
export async function openUi() {
  const times = { free: [], blocking: [] };
  const calls = { free: () => ctx.connection.getState(), blocking: () => fs.existsSync('x') };
  for (let i = 0; i < 300; i++)
    for (const way in calls) {
      const start = performance.now();
      await calls[way]();
      times[way].push(performance.now() - start);
      await new Promise((done) => setTimeout(done, 1));
    }
  fs.writeFileSync('times.json', JSON.stringify(times));
}`;
const home = mkdtempSync(join(tmpdir(), 'kq-e2e-'));
for (let i = 0; i < Number(options.plugins); i++) {
  const folder = join(home, 'kq', 'plugins', `plugin${i}`);
  mkdirSync(folder, { recursive: true });
  const manifest = { id: `plugin${i}`, name: `Plugin ${i}`, version: '1', permissions: ['connection.read'], entry: 'main.js' };
  writeFileSync(join(folder, 'manifest.json'), JSON.stringify(manifest));
  writeFileSync(join(folder, 'state.json'), '{"enabled":true}');
  writeFileSync(join(folder, 'main.js'), script);
}

const ends = [];
const run = { after: (end) => ends.push(end) };
const begin = Date.now();
const program = await startProgram(run, { home });
const main = await program.page('main');
const painted = await until('the first picture', () =>
  main.evaluate(() => {
    const [entry] = performance.getEntriesByName('first-contentful-paint');
    return entry && performance.timeOrigin + entry.startTime;
  }),
);

const ofAllProcesses = (measure) => family(program.child.pid).reduce((sum, process) => sum + measure(process), 0);
const untilAllRun = () =>
  until('the plugins', async () =>
    (await ipc(main, 'plugins:list')).every(({ running, starting }) => running && !starting),
  );
const measures = {
  start: () => (painted - begin) / 1000,
  requests: (count) =>
    main.evaluate(async (times) => {
      const start = performance.now();
      for (let i = 0; i < times; i++) await window.kq.ipc('connection:get-state', null);
      return (performance.now() - start) / 1000;
    }, Number(count)),
  memory: async () => {
    await sleep(5000);
    return ofAllProcesses(memory);
  },
  processor: async (talkers) => {
    const { address } = await startServer(run, '--talkers', talkers);
    await ipc(main, 'connection:connect', { address });
    await program.browser.disconnect();
    await sleep(30_000); // waits until the pages have cleaned up after the start
    const before = ofAllProcesses(processorTime);
    await sleep(60_000);
    return ((ofAllProcesses(processorTime) - before) / 60) * 100;
  },
  plugins: async () => {
    await untilAllRun();
    return (Date.now() - painted) / 1000;
  },
  call: async (way, share) => {
    await untilAllRun();
    await sleep(5000);
    await ipc(main, 'plugins:open-ui', 'plugin0');
    const times = JSON.parse(readFileSync(join(home, 'kq/plugins/plugin0/times.json'), 'utf8'))[way];
    return times.sort((a, b) => a - b)[Math.floor(times.length * Number(share))] / 1000;
  },
};
console.log(await measures[what](...values));
for (const end of ends) await end();
