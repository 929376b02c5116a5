import { readFileSync } from 'node:fs';
import { expect, test, vi } from 'vitest';

test('an empty page is loaded again once, but a preloaded one only after its window had time to fill it', async () => {
  vi.useFakeTimers();
  const script = readFileSync('public/reload-once.js', 'utf8');
  const root = { childElementCount: 0 };
  const marks = new Map<string, string>();
  const page = Object.assign(new EventTarget(), { reload: vi.fn(), hash: '' });
  vi.stubGlobal('location', page);
  vi.stubGlobal('document', { getElementById: () => root, readyState: 'complete' });
  vi.stubGlobal('addEventListener', page.addEventListener.bind(page));
  vi.stubGlobal('sessionStorage', {
    getItem: (key: string) => marks.get(key),
    setItem: marks.set.bind(marks),
  });
  let take = () => {};
  vi.stubGlobal('window', { kq: { named: new Promise<void>((taken) => (take = taken)) } });
  const open = (hash: string) => {
    page.hash = hash;
    new Function(script)();
    page.dispatchEvent(new Event('load'));
  };

  open('#waiting');
  await vi.advanceTimersByTimeAsync(9_990);
  page.hash = '#settings';
  take();
  await vi.advanceTimersByTimeAsync(9_000);
  expect(page.reload).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(2_000);
  expect(page.reload).toHaveBeenCalledOnce();

  open('#settings');
  await vi.advanceTimersByTimeAsync(60_000);
  expect(page.reload).toHaveBeenCalledOnce();
});
