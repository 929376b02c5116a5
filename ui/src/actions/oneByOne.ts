import { outcomeText } from '../backend/backend';
import { holdWindow } from '../backend/closing';
import { namesText } from '../texts';

let underWay = 0;

// Whether the page is doing work that would stop if the page closed.
export const isAtWork = (): boolean => underWay > 0;

export async function keepingWindowOpen<T>(work: () => Promise<T>): Promise<T> {
  const release = holdWindow();
  underWay++;
  try {
    return await work();
  } finally {
    underWay--;
    release();
  }
}

// Waits until the page has finished its current work, but at most `patience` ms. This is enough for short
// work.
export async function finishWork(patience: number): Promise<void> {
  const end = performance.now() + patience;
  while (isAtWork() && performance.now() < end) await new Promise((done) => setTimeout(done, 20));
}

// A server takes a burst of requests for an attack, and may kick or ban the user. So after this many requests there
// is a pause before each further item.
export const mostAtOnce = 20;
export const pause = () => new Promise((done) => setTimeout(done, 100));

// Returns a function that does the work for all items, one after the other. If it fails for one item, the
// others are still done. If the user tries again, only the items that are left are included.
export function oneByOne<T>(
  items: T[],
  nameOf: (item: T) => string,
  work: (item: T) => Promise<unknown>,
): () => Promise<void> {
  let left = items;
  const workThrough = async () => {
    const failed: T[] = [];
    const refused = new Map<string, string[]>(); // error text -> names of the items that failed with it
    for (const [i, item] of left.entries()) {
      if (i >= mostAtOnce) await pause();
      try {
        await work(item);
      } catch (error) {
        const text = outcomeText(error);
        failed.push(item);
        refused.set(text, [...(refused.get(text) ?? []), nameOf(item)]);
      }
    }
    left = failed;
    const [only] = refused.keys();
    if (only === undefined) return;
    throw new Error(
      items.length === 1
        ? only
        : [...refused].map(([text, names]) => `${namesText(names)}: ${text}`).join('\n'),
    );
  };
  return () => keepingWindowOpen(workThrough);
}
