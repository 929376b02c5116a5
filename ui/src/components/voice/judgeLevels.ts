export type Heard = 'nothing' | 'hardly' | 'well';

// Words rise and fall. Who only just reaches the line, from where on others hear him, loses most of them.
const margin = 15;
const patience = 3000; // milliseconds, after the first sound that others hear

// Says after each level of the microphone how well others hear its user. Without a line they hear all.
export function judgeLevels(line?: number): (level: number, now: number) => Heard {
  const audible = Math.max(12, line ?? 0);
  const clear = line === undefined ? audible : Math.max(12, line + margin);
  let heard: Heard = 'nothing';
  let since = Infinity;
  return (level, now) => {
    if (level > audible) since = Math.min(since, now);
    if (level > clear) heard = 'well';
    else if (heard === 'nothing' && now - since > patience) heard = 'hardly';
    return heard;
  };
}
