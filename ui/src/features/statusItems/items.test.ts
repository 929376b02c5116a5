import { expect, test } from 'vitest';
import { qualityOf } from './items';

test.each([
  [20, 0, 'good'],
  [20, 2, 'fair'],
  [200, 0, 'fair'],
  [20, 8, 'poor'],
  [900, 0, 'poor'],
  [20, -1, 'good'], // -1 = the packet loss is unknown
])('%i ms with %i %% lost are %s', (ping, loss, quality) => expect(qualityOf(ping, loss)).toBe(quality));
