import { Store } from './store';

// True while a window is drawn for the first time. Content that is not in sight is drawn after the window has
// opened.
export const isFirstRender = new Store(false);
