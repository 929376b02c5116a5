import { formatDate } from '../../texts';

// Formats a time, given in seconds since 1970. 0 = the server does not know the time.
export const momentText = (seconds: number): string =>
  seconds > 0 ? formatDate(seconds * 1000, 'moment') : '–';
