// What a program's processes use: its own and those that it has started.
import { readFileSync, readdirSync } from 'node:fs';

const read = (process, file) => {
  try {
    return readFileSync(`/proc/${process}/${file}`, 'utf8');
  } catch {
    return ''; // it has just ended
  }
};

function threadsOf(process) {
  try {
    return readdirSync(`/proc/${process}/task`);
  } catch {
    return []; // it has just ended
  }
}

// The ids of a process and all below it.
export function family(process) {
  const children = threadsOf(process).flatMap((thread) => read(process, `task/${thread}/children`).split(' ').filter(Boolean));
  return [Number(process), ...children.flatMap(family)];
}

const bytes = (process, ...kinds) => {
  const sums = read(process, 'smaps_rollup');
  return kinds.reduce((sum, kind) => sum + Number(new RegExp(`^${kind}:\\s+(\\d+)`, 'm').exec(sums)?.[1] ?? 0) * 1024, 0);
};
// In bytes; what processes share counts once.
export const memory = (process) => bytes(process, 'Pss');
// The same without the libraries, whose share changes with every other program that comes or goes.
export const allocated = (process) => bytes(process, 'Pss_Anon', 'Pss_Shmem');

// Seconds of processor time so far.
export function processorTime(process) {
  const fields = read(process, 'stat').replace(/.*\)/s, '').split(' ');
  return (Number(fields[12]) + Number(fields[13])) / 100 || 0;
}

// How often its threads have begun to do something so far: a busy machine does not change that.
export const wakes = (process) =>
  threadsOf(process)
    .map((thread) => Number(/^voluntary.*\t(\d+)/m.exec(read(process, `task/${thread}/status`))?.[1] ?? 0))
    .reduce((sum, each) => sum + each, 0);

export const isRunning = (process) => !/^$|\) Z/.test(read(process, 'stat'));
