// A function that loads one picture. Returns the picture's URL, or null if there is no picture at the moment.
export type Fetch = () => Promise<string | null>;

interface Entry {
  url: string | null;
  isKnown: boolean; // the picture is loaded and up to date
  isAsking: boolean;
  isResting: boolean; // loading has failed, and the next attempt comes after a pause
  failures: number;
  round: number; // increased when the picture may have changed: answers to older requests are ignored
  watchers: Set<() => void>;
  seekers: Fetch[]; // functions that load the picture, one for each visible element that needs it
}

const firstRest = 10_000; // ms until a failed picture is requested again; doubled after each further failure
const longestRest = 300_000;
// The cache's size is the total length of the pictures' URLs. For each picture, this number of letters is
// added, because the cache also needs memory for other data.
const entryWeight = 300;

// A cache for small pictures: icons and avatars. A server may have thousands and send them slowly. So only
// visible pictures are requested, the newest request first, because the user is looking there. If the cache
// is too large, the least recently used pictures are removed.
export class PictureCache {
  private entries = new Map<string, Entry>(); // ordered by their last use, the oldest first
  private wishes = new Set<Entry>(); // pictures that have to be requested; the last one is requested first
  private asking = 0;
  private weight = 0;

  constructor(
    private readonly mostRequests: number,
    private readonly budget = 20_000_000,
  ) {}

  url = (key: string): string | null => this.entries.get(key)?.url ?? null;

  // Calls `watcher` when the picture changes, until the returned function is called. During this time the
  // picture stays in the cache.
  watch(key: string, watcher: () => void): () => void {
    const entry = this.use(key);
    entry.watchers.add(watcher);
    return () => {
      entry.watchers.delete(watcher);
      this.tidy();
    };
  }

  // Requests the picture until it is loaded, or until the returned function is called.
  seek(key: string, fetch: Fetch): () => void {
    const entry = this.use(key);
    entry.seekers.push(fetch);
    this.wish(entry);
    return () => {
      entry.seekers.splice(entry.seekers.indexOf(fetch), 1);
      if (entry.seekers.length === 0) this.wishes.delete(entry);
    };
  }

  // Loads all pictures again for which `isMeant` returns true, because they may have changed. Each old
  // picture stays until the new one has arrived.
  renew(isMeant: (key: string, url: string | null) => boolean): void {
    for (const [key, entry] of this.entries) {
      if (!isMeant(key, entry.url)) continue;
      entry.round++;
      Object.assign(entry, { isKnown: false, isResting: false, failures: 0 });
      this.wish(entry);
    }
  }

  private use(key: string): Entry {
    let entry = this.entries.get(key);
    if (entry) {
      this.entries.delete(key);
    } else {
      entry = {
        url: null,
        isKnown: false,
        isAsking: false,
        isResting: false,
        failures: 0,
        round: 0,
        watchers: new Set(),
        seekers: [],
      };
      this.weight += entryWeight;
    }
    this.entries.set(key, entry);
    return entry;
  }

  private wish(entry: Entry): void {
    if (entry.seekers.length === 0 || entry.isKnown || entry.isAsking || entry.isResting) return;
    this.wishes.delete(entry);
    this.wishes.add(entry);
    this.next();
  }

  private next(): void {
    while (this.asking < this.mostRequests && this.wishes.size > 0) {
      const entry = [...this.wishes].at(-1)!;
      this.wishes.delete(entry);
      void this.ask(entry);
    }
  }

  private async ask(entry: Entry): Promise<void> {
    const { round } = entry;
    this.asking++;
    entry.isAsking = true;
    const url = await entry.seekers.at(-1)!().catch(() => null);
    this.asking--;
    entry.isAsking = false;
    if (round !== entry.round) {
      this.wish(entry);
    } else {
      this.put(entry, url);
      entry.isKnown = url !== null;
      if (!url) this.rest(entry);
    }
    this.next();
  }

  private rest(entry: Entry): void {
    const { round } = entry;
    entry.isResting = true;
    setTimeout(
      () => {
        if (round !== entry.round) return;
        entry.isResting = false;
        this.wish(entry);
      },
      Math.min(longestRest, firstRest * 2 ** entry.failures++),
    );
  }

  private put(entry: Entry, url: string | null): void {
    if (url === entry.url) return;
    this.weight += (url?.length ?? 0) - (entry.url?.length ?? 0);
    entry.url = url;
    entry.watchers.forEach((watcher) => watcher());
    this.tidy();
  }

  private tidy(): void {
    if (this.weight <= this.budget) return;
    for (const [key, { url, isAsking, watchers, seekers }] of this.entries) {
      if (isAsking || watchers.size > 0 || seekers.length > 0) continue;
      this.entries.delete(key);
      this.weight -= entryWeight + (url?.length ?? 0);
      if (this.weight <= this.budget) return;
    }
  }
}
