export type Heard = 'nothing' | 'hardly' | 'well';

// Others only hear the microphone above a certain level. The level of speech varies, so if a voice only just
// reaches this level, most of its words are lost. To be heard well, a voice must be louder than this level by
// `margin`.
const margin = 15;
// The time in milliseconds in which the user has to become loud enough to be heard well. It starts when they
// are first loud enough to be heard at all. If they do not succeed, the result is "hardly".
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
