import { formatDate } from '../../texts';

// A moment as text, in seconds since 1970; 0 = the server does not know it.
export const momentText = (seconds: number): string =>
  seconds > 0 ? formatDate(seconds * 1000, 'moment') : '–';
