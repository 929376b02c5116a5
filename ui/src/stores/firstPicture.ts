import { Store } from './store';

// True while a window is drawn for the first time. What is not in sight then waits until it shows.
export const isFirstPicture = new Store(false);
