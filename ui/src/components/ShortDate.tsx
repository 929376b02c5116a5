import { Store, useStore } from '../stores/store';
import { formatShortDate } from '../texts';

const today = new Store(new Date().toDateString());
// Looks for a new day every ten seconds: a timer until midnight would not count the time during which the
// computer sleeps.
setInterval(() => today.set(new Date().toDateString()), 10_000);

// A date that stays correct: a time of today gets its day at midnight, and a day of this year gets its year
// at New Year.
export function ShortDate({ at }: { at: number }) {
  return useStore(today, () => formatShortDate(at));
}
