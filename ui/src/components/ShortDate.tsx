import { Store, useStore } from '../stores/store';
import { formatDate } from '../texts';

const today = new Store(new Date().toDateString());
// A timer until midnight would not count the time that the computer sleeps.
setInterval(() => today.set(new Date().toDateString()), 10_000);

// The time is enough for a moment of today, until midnight.
export function ShortDate({ at }: { at: number }) {
  const isToday = useStore(today, () => new Date(at).toDateString() === new Date().toDateString());
  return formatDate(at, isToday ? 'time' : 'dayAndTime');
}
