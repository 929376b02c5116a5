import type { Feature } from '../feature';
import { startNews } from './news';

export const newsFeature: Feature = { start: startNews };
