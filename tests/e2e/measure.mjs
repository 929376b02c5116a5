// Measures the running program for its benchmarks: node measure.mjs start | requests COUNT | memory | processor TALKERS
// Prints one number: seconds until the first page shows something, seconds for all requests, bytes when idle,
// percent of one processor in a channel with so many talkers.
import { setTimeout as sleep } from 'node:timers/promises';
import { family, memory, processorTime } from './processes.mjs';
import { ipc, startProgram, until } from './program.mjs';
import { startServer } from './server.mjs';

const ends = [];
const run = { after: (end) => ends.push(end) };
const begin = Date.now();
const program = await startProgram(run);
const main = await program.page('main');
const painted = await until('the first picture', () =>
  main.evaluate(() => {
    const [entry] = performance.getEntriesByName('first-contentful-paint');
    return entry && performance.timeOrigin + entry.startTime;
  }),
);

const ofAllProcesses = (measure) => family(program.child.pid).reduce((sum, process) => sum + measure(process), 0);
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
    await sleep(30_000); // the pages clear up after their start
    const before = ofAllProcesses(processorTime);
    await sleep(60_000);
    return ((ofAllProcesses(processorTime) - before) / 60) * 100;
  },
};
const [what, ...values] = process.argv.slice(2);
console.log(await measures[what](...values));
for (const end of ends) await end();
