import { expect, test } from 'vitest';
import { qualityOf } from './items';

test.each([
  [20, 0, 'good'],
  [20, 2, 'fair'],
  [200, 0, 'fair'],
  [20, 8, 'poor'],
  [900, 0, 'poor'],
  [20, -1, 'good'], // a packet loss of -1 is unknown, so only the ping counts
])('%i ms with %i %% lost are %s', (ping, loss, quality) => expect(qualityOf(ping, loss)).toBe(quality));
