import { expect, test, vi } from 'vitest';

test('letters are only stray after the user has come from another program', async () => {
  class Frame {}
  const page = { activeElement: {} };
  vi.stubGlobal('window', Object.assign(new EventTarget(), { kq: { ipc: async () => null } }));
  vi.stubGlobal('document', page);
  vi.stubGlobal('HTMLIFrameElement', Frame);
  vi.useFakeTimers({ toFake: ['performance'] });
  const { areLettersStray, watchStrayLetters } = await import('./strayLetters');
  const { hotkeyActions } = await import('./hotkeys');
  vi.advanceTimersByTime(5_000);
  watchStrayLetters();
  expect(areLettersStray(), 'the page took long to load').toBe(true);
  const comeBackFrom = (element: object, act = () => {}) => {
    page.activeElement = element;
    window.dispatchEvent(new Event('blur'));
    vi.advanceTimersByTime(5_000);
    act();
    window.dispatchEvent(new Event('focus'));
    return areLettersStray();
  };
  expect(comeBackFrom({}), 'another program').toBe(true);
  expect(comeBackFrom(new Frame()), 'a video in this window').toBe(false);
  expect(comeBackFrom({}), 'another program').toBe(true);
  const press = () => void hotkeyActions['main-window']();
  expect(comeBackFrom({}, press), 'another program, with the key for this window').toBe(false);
  vi.useRealTimers();
});
