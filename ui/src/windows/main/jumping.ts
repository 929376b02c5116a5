import { Store } from '../../stores/store';

// Whether the user is looking for a person or a channel by name.
export const isJumping = new Store(false);
