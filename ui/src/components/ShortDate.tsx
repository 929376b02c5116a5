import { Store, useStore } from '../stores/store';
import { formatShortDate } from '../texts';

const today = new Store(new Date().toDateString());
// A timer until midnight would not count the time that the computer sleeps.
setInterval(() => today.set(new Date().toDateString()), 10_000);

// Gets the day of the month at midnight, and the year at the end of the year.
export function ShortDate({ at }: { at: number }) {
  return useStore(today, () => formatShortDate(at));
}
