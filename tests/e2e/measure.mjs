// Measures the running program for its benchmarks: node measure.mjs start | requests COUNT | memory
// Prints one number: seconds until the first page shows something, seconds for all requests, bytes when idle.
import { readFileSync, readdirSync } from 'node:fs';
import { setTimeout as sleep } from 'node:timers/promises';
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

// The program's own memory and that of its helper processes; what they share counts once.
function memory(process) {
  const below = readdirSync(`/proc/${process}/task`).flatMap((thread) =>
    readFileSync(`/proc/${process}/task/${thread}/children`, 'utf8').split(' ').filter(Boolean),
  );
  const own = Number(/^Pss:\s+(\d+)/m.exec(readFileSync(`/proc/${process}/smaps_rollup`, 'utf8'))[1]) * 1024;
  return below.reduce((sum, child) => sum + memory(child), own);
}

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
    return memory(program.child.pid);
  },
};
const [what, ...values] = process.argv.slice(2);
console.log(await measures[what](...values));
for (const end of ends) await end();
