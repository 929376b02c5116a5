// Measures the memory and processor time of a program with all its child processes.
import { readFileSync, readdirSync } from 'node:fs';

const read = (process, file) => {
  try {
    return readFileSync(`/proc/${process}/${file}`, 'utf8');
  } catch {
    return ''; // the process has just ended
  }
};

function threadsOf(process) {
  try {
    return readdirSync(`/proc/${process}/task`);
  } catch {
    return []; // the process has just ended
  }
}

// The ids of a process and of all its descendants.
export function family(process) {
  const children = threadsOf(process).flatMap((thread) => read(process, `task/${thread}/children`).split(' ').filter(Boolean));
  return [Number(process), ...children.flatMap(family)];
}

const bytes = (process, ...kinds) => {
  const sums = read(process, 'smaps_rollup');
  return kinds.reduce((sum, kind) => sum + Number(new RegExp(`^${kind}:\\s+(\\d+)`, 'm').exec(sums)?.[1] ?? 0) * 1024, 0);
};
// The memory of a process in bytes. If several processes share memory, each counts only its part of it.
export const memory = (process) => bytes(process, 'Pss');
// The memory of a process in bytes, without shared libraries. Processes share the memory of a library, so the part of
// each process changes whenever another program starts or ends.
export const allocated = (process) => bytes(process, 'Pss_Anon', 'Pss_Shmem');

// The processor time that a process has used so far, in seconds.
export function processorTime(process) {
  const fields = read(process, 'stat').replace(/.*\)/s, '').split(' ');
  return (Number(fields[12]) + Number(fields[13])) / 100 || 0;
}

// How often the threads of a process have woken up so far. Other programs hardly influence this number.
export const wakes = (process) =>
  threadsOf(process)
    .map((thread) => Number(/^voluntary.*\t(\d+)/m.exec(read(process, `task/${thread}/status`))?.[1] ?? 0))
    .reduce((sum, each) => sum + each, 0);

export const isRunning = (process) => !/^$|\) Z/.test(read(process, 'stat'));
