import { Store } from '../../stores/store';

// Whether the search for people and channels (`Jump`) is open.
export const isJumping = new Store(false);
