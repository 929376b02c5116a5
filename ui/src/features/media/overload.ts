// Where a game needs the processor, the browser takes pictures away from a screen, and the text that is shown after it
// stutters until it gives them back. A track that is a film for a moment, and then text again, has all of them at once.
// Where that does not help for long, the next attempt comes later.
const pause = 5000; // ms from one look to the next
const asFilm = 2000; // ms
const mostPatience = 8; // looks: the game may end at any time

// The function that it returns ends this.
export function keepPictures(sender: RTCRtpSender): () => void {
  let [limited, free] = [0, 0]; // looks in a row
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
