import { expect, test, vi } from 'vitest';
import { isAtWork, oneByOne } from './oneByOne';

vi.stubGlobal('window', { kq: { closeBy() {}, ipc: async () => null } });

test('a refusal does not stop the rest, and only items that are left are tried again', async () => {
  const tried: string[] = [];
  let refused = 'bo';
  const all = oneByOne(
    ['ana', 'bo', 'cem'],
    (name) => name.toUpperCase(),
    async (name) => {
      tried.push(name);
      expect(isAtWork()).toBe(true);
      if (name === refused) throw new Error('not you');
    },
  );
  await expect(all()).rejects.toThrow('BO: not you');
  expect(isAtWork()).toBe(false);
  refused = '';
  await all();
  expect(tried).toEqual(['ana', 'bo', 'cem', 'bo']);
});
