// Works around low frame rates of shared screens. While a game uses the processor, the browser lowers the
// frame rate, and raises it again much too late. But if the track's content hint changes to "motion" for a
// moment and then back to "text", the browser restores the full frame rate at once. If the frame rate soon
// drops again, the next attempt is made later.
const pause = 5000; // ms between two checks
const asFilm = 2000; // ms for which the content hint is "motion"
// the longest wait between two attempts, in checks; short, since the game may end soon
const mostPatience = 8;

// Keeps up the frame rate of `sender` until the returned function is called.
export function keepFrameRate(sender: RTCRtpSender): () => void {
  let [limited, free] = [0, 0]; // consecutive checks with and without a lowered frame rate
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
