import type { Feature } from '../feature';
import { followOwn } from './own';

followOwn();

export const permissions: Feature = {};
