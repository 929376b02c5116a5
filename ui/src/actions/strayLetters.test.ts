import { expect, test, vi } from 'vitest';

test('letters are only stray after the user has come from another program', async () => {
  class Frame {}
  const page = { activeElement: {} };
  let tell = (_: { channel: string; args: unknown[] }) => {};
  const kq = { on: (listener: typeof tell) => void (tell = listener) };
  vi.stubGlobal('window', Object.assign(new EventTarget(), { kq }));
  vi.stubGlobal('document', page);
  vi.stubGlobal('HTMLIFrameElement', Frame);
  vi.useFakeTimers({ toFake: ['performance'] });
  const { areLettersStray, expectFileDialog, watchStrayLetters } = await import('./strayLetters');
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
  const press = new Event('keydown');
  vi.spyOn(press, 'timeStamp', 'get').mockReturnValue(performance.now() + 300);
  vi.advanceTimersByTime(1100);
  expect(areLettersStray(), 'another program, long ago').toBe(false);
  expect(areLettersStray(press), 'a letter that reaches a busy page late').toBe(true);
  expect(comeBackFrom(new Frame()), 'a video in this window').toBe(false);
  expect(comeBackFrom({}), 'another program').toBe(true);
  expectFileDialog();
  expect(comeBackFrom({}), 'a dialog for choosing a file').toBe(false);
  const click = () => tell({ channel: 'app:on-main-window-wanted', args: [null] });
  expect(comeBackFrom({}, click), 'another program, by the tray icon').toBe(false);
  vi.useRealTimers();
});
