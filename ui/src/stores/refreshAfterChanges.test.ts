import { expect, test } from 'vitest';
import { refreshAfterChanges } from './refreshAfterChanges';

test('a thousand changes cause only two requests, and the last one reads the newest data', async () => {
  let [version, asked] = [0, 0];
  const seen: number[] = [];
  const readAgain = refreshAfterChanges(async () => {
    asked++;
    const read = version;
    await new Promise((done) => setTimeout(done, 5));
    if (asked === 1) throw new Error('the server was busy');
    seen.push(read);
  });
  for (let i = 0; i < 1000; i++) {
    version++;
    readAgain();
  }
  await expect.poll(() => seen).toEqual([1000]);
  expect(asked).toBe(2);
  readAgain();
  await expect.poll(() => asked).toBe(3);
});
