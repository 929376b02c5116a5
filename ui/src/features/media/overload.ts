// Works around a browser problem: while a game uses the processor, the browser lowers the frame rate of a
// shared screen, and raises it much too late. If the content hint of the video track is "motion" for a moment
// and then "text" again, the browser restores the full frame rate at once. If the frame rate soon drops
// again, this function waits longer before it repeats the trick.
const pause = 5000; // ms between two checks
const asFilm = 2000; // ms for which the content hint is "motion"
// The longest wait between two attempts to restore the frame rate, as a number of checks. It is short, so
// that the frame rate recovers soon after the user has ended a game.
const mostPatience = 8;

// Keeps up the frame rate of `sender` until the returned function is called.
export function keepFrameRate(sender: RTCRtpSender): () => void {
  // The number of checks in a row that found a lowered frame rate (`limited`) or the full frame rate
  // (`free`).
  let [limited, free] = [0, 0];
  let patience = 1;
  let before: MediaStreamTrack | null = null;
  const look = async () => {
    const { track } = sender;
    if (track !== before) [limited, free, patience, before] = [0, 0, 1, track];
    if (track?.contentHint !== 'text') return;
    const numbers = [...(await sender.getStats()).values()] as { qualityLimitationReason?: string }[];
    if (!numbers.some((each) => each.qualityLimitationReason === 'cpu')) {
      limited = 0;
      if (++free > patience) patience = 1;
      return;
    }
    free = 0;
    if (++limited <= patience) return;
    limited = 0;
    patience = patience === 1 ? 4 : mostPatience;
    track.contentHint = 'motion';
    setTimeout(() => (track.contentHint = 'text'), asFilm);
  };
  const timer = setInterval(() => void look(), pause);
  return () => clearInterval(timer);
}
