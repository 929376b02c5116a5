import { Store, useStore } from '../stores/store';
import { formatShortDate } from '../texts';

const today = new Store(new Date().toDateString());
// Checks every ten seconds whether a new day has begun. A timer until midnight would be late if the computer
// sleeps in between.
setInterval(() => today.set(new Date().toDateString()), 10_000);

// A short date that stays correct. "15:04" becomes a date after midnight, and a date gets its year after New
// Year.
export function ShortDate({ at }: { at: number }) {
  return useStore(today, () => formatShortDate(at));
}
