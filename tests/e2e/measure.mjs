// Measures the running program for its benchmarks: node measure.mjs start | requests COUNT | memory
// Prints one number: seconds until the first page shows something, seconds for all requests, bytes when idle.
import { setTimeout as sleep } from 'node:timers/promises';
import { family, memory } from './processes.mjs';
import { startProgram, until } from './program.mjs';

const ends = [];
const begin = Date.now();
const program = await startProgram({ after: (end) => ends.push(end) });
const main = await program.page('main');
const painted = await until('the first picture', () =>
  main.evaluate(() => {
    const [entry] = performance.getEntriesByName('first-contentful-paint');
    return entry && performance.timeOrigin + entry.startTime;
  }),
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
    return family(program.child.pid).reduce((sum, process) => sum + memory(process), 0);
  },
};
const [what, ...values] = process.argv.slice(2);
console.log(await measures[what](...values));
for (const end of ends) await end();
