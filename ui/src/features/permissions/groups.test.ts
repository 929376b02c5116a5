import { expect, test, vi } from 'vitest';
import type { Group } from '../../backend/permissions';
import { loadLanguage } from '../../texts';
import { withUniqueNames } from './groups';

test('groups whose names look the same are shown with their numbers', async () => {
  vi.stubGlobal('document', { documentElement: {} });
  await loadLanguage('en');
  const group = (id: number, name: string, type = 1) => ({ id, name, type }) as Group;
  const groups = [group(1, 'Admin', 0), group(6, 'Admin'), group(7, 'Ad\u200bmin'), group(8, 'Guest')];
  expect(withUniqueNames(groups).map(({ name }) => name)).toEqual([
    'Admin',
    'Admin (no. 6)',
    'Ad\u200bmin (no. 7)',
    'Guest',
  ]);
});
