import { formatDate } from '../../texts';

// Servers count in seconds; 0 = they do not know.
export const momentText = (seconds: number): string =>
  seconds > 0 ? formatDate(seconds * 1000, 'moment') : '–';
