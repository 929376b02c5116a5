export type Heard = 'nothing' | 'hardly' | 'well';

// Speech rises and falls. If a voice only just reaches the threshold from which others hear it, they miss
// most of the words.
const margin = 15;
// Milliseconds. If the user is never loud enough within this time after others first hear them, the result is
// "hardly".
const patience = 3000;

// Returns a function that takes each level of the microphone and tells how well others hear the user. `line`
// is the level at which the microphone opens; without it, others hear everything.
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
