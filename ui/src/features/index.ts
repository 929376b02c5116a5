import { about } from './about';
import type { Feature } from './feature';
import { pokes } from './pokes';
import { spatial } from './spatial';

// Their lines stand in the menus in this order.
export const features: Feature[] = [pokes, spatial, about];
