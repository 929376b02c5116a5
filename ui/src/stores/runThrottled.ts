const pause = 50; // milliseconds between two redraws of the window
let last = -pause;
let waiting: (() => void)[] = [];

// Throttling: events from servers redraw the window at most twenty times a second, however many arrive. The
// first event is handled at once. Events that follow closely are collected, and handled together in their
// order.
export function runThrottled(take: () => void): void {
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
