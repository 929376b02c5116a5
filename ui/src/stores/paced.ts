const pause = 50; // milliseconds
let last = -pause;
let waiting: (() => void)[] = [];

// Throttling: news of the servers draws the window at most twenty times a second, however much of it arrives. The first
// comes at once, what follows closely all together, and everything in its order.
export function paced(take: () => void): void {
  const now = performance.now();
  if (waiting.length === 0 && now - last >= pause) {
    last = now;
    return take();
  }
  if (waiting.push(take) > 1) return;
  setTimeout(
    () => {
      last = performance.now();
      const all = waiting;
      waiting = [];
      for (const each of all) each();
    },
    pause - (now - last),
  );
}
