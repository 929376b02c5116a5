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

test('a text for another program presses no control in our other windows', async () => {
  vi.resetModules();
  vi.stubGlobal('window', Object.assign(new EventTarget(), { kq: { on() {} }, matches: () => false }));
  vi.stubGlobal('document', { activeElement: window });
  vi.useFakeTimers({ toFake: ['performance'] });
  (await import('./strayLetters')).stopStrayPresses();
  const isStopped = (key: string, isToTalk = false, pressedAt = performance.now()) => {
    const press = Object.assign(new Event('keydown', { cancelable: true }), { key });
    if (isToTalk) press.preventDefault();
    vi.spyOn(press, 'timeStamp', 'get').mockReturnValue(pressedAt);
    window.dispatchEvent(press);
    return press.defaultPrevented;
  };
  window.dispatchEvent(new Event('blur'));
  vi.advanceTimersByTime(5_000);
  window.dispatchEvent(new Event('focus'));
  vi.advanceTimersByTime(700);
  isStopped('a');
  vi.advanceTimersByTime(700);
  expect(isStopped(' '), 'the user is still typing').toBe(true);
  vi.advanceTimersByTime(1_100);
  expect(isStopped(' ')).toBe(false);

  vi.stubGlobal('document', { activeElement: null });
  window.dispatchEvent(new Event('blur'));
  vi.advanceTimersByTime(5_000);
  window.dispatchEvent(new Event('focus'));
  isStopped('v', true);
  isStopped('Tab');
  expect(isStopped('Enter'), 'the user has just chosen this control').toBe(false);
  for (const key of ['a', 'Tab']) isStopped(key);
  expect(isStopped('Enter'), 'a Tab in the text has led to another control').toBe(true);
  const pressedAt = performance.now();
  vi.advanceTimersByTime(3_000);
  expect(isStopped('Enter', false, pressedAt), 'a busy page gets this key late').toBe(true);
  vi.useRealTimers();
});

test('users who go from a popped-out picture to a window of ours have not left the program', async () => {
  vi.stubGlobal('window', Object.assign(new EventTarget(), { kq: { on() {} } }));
  vi.stubGlobal('document', { activeElement: window });
  vi.useFakeTimers({ toFake: ['performance'] });
  const page = async () => (vi.resetModules(), import('./strayLetters'));
  const [main, tree] = [await page(), await page()];
  tree.watchStrayLetters();
  window.dispatchEvent(new Event('blur'));
  vi.advanceTimersByTime(5_000);
  main.leaveOwnWindow();
  await new Promise((done) => setTimeout(done, 50)); // the message between the pages
  window.dispatchEvent(new Event('focus'));
  expect(tree.areLettersStray()).toBe(false);
  vi.useRealTimers();
});
