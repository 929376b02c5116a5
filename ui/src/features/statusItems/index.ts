import type { Feature } from '../feature';
import { startStatusItems } from './items';

export const statusItemsFeature: Feature = { start: startStatusItems };
