import { Store } from './store';

// True while a window is rendered for the first time. Components then leave out what is not visible yet, so
// that the window opens faster.
export const isFirstRender = new Store(false);
