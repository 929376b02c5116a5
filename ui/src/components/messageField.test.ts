import { expect, test, vi } from 'vitest';

test('letters may be meant for a text field that has gone, or for another program if there is no message field', async () => {
  const listeners: ((event: object) => void)[] = [];
  const listen = (type: string, act: () => void) => type === 'keydown' && listeners.push(act);
  vi.stubGlobal('window', { addEventListener: listen, kq: { ipc: async () => null, on: () => {} } });
  const element = (isTextField: boolean) => ({ matches: () => isTextField, closest: () => null, focus() {} });
  const [page, field, message] = [element(false), element(true), element(true)];
  const document = { activeElement: message, fullscreenElement: null };
  vi.stubGlobal('document', Object.assign(document, { querySelector: () => null }));
  const { commandKeys } = await import('../actions/hotkeys');
  const { endStrayLetters, hasStrayLetters } = await import('../actions/strayLetters');
  const { startLetters } = await import('./messageField');
  startLetters();
  let time = performance.now() + 5_000; // long after the page was loaded
  vi.spyOn(performance, 'now').mockImplementation(() => time);
  const preventDefault = vi.fn();
  const type = (keys: string[], target: object) => {
    for (const key of keys) {
      const event = { key, code: '', target, isTrusted: true, timeStamp: (time += 100), preventDefault };
      Object.assign(event, { stopPropagation() {} });
      commandKeys(event as unknown as KeyboardEvent);
      listeners.forEach((listener) => listener(event));
    }
  };
  type([...'my'], field);
  type([...'password', 'Enter', ...'is'], page);
  expect(hasStrayLetters()).toBe(true);

  for (const hasField of [true, false]) {
    endStrayLetters();
    document.activeElement = hasField ? message : page;
    time += 5_000;
    type(['a'], page);
    expect(hasStrayLetters()).toBe(!hasField);
  }

  // A link in the other program has opened a question here. The text does not answer it.
  const { openDialog } = await import('../stores/dialogs');
  openDialog({ title: 'Connect to this server?', buttons: [], isUnasked: true });
  time += 5_000;
  type(['Tab', 'Enter'], page);
  expect(preventDefault).not.toHaveBeenCalled();
  type(['a', 'Tab', 'Enter'], page);
  expect(preventDefault).toHaveBeenCalledOnce();
});
