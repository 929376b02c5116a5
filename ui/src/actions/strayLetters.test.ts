import { expect, test, vi } from 'vitest';

test('letters are only stray after the user has come from another program', async () => {
  class Frame {}
  const page = { activeElement: {} };
  vi.stubGlobal('window', new EventTarget());
  vi.stubGlobal('document', page);
  vi.stubGlobal('HTMLIFrameElement', Frame);
  vi.useFakeTimers({ toFake: ['performance'] });
  const { areLettersStray, watchStrayLetters } = await import('./strayLetters');
  vi.advanceTimersByTime(5_000);
  watchStrayLetters();
  expect(areLettersStray(), 'the page took long to load').toBe(true);
  const comeBackFrom = (element: object) => {
    page.activeElement = element;
    window.dispatchEvent(new Event('blur'));
    vi.advanceTimersByTime(5_000);
    window.dispatchEvent(new Event('focus'));
    return areLettersStray();
  };
  expect(comeBackFrom({}), 'another program').toBe(true);
  expect(comeBackFrom(new Frame()), 'a video in this window').toBe(false);
  expect(comeBackFrom({}), 'another program').toBe(true);
  vi.useRealTimers();
});
