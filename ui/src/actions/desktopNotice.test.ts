import { expect, test, vi } from 'vitest';

test('a click on a notification leads to the window, also for a file that has arrived', async () => {
  const ipc = vi.fn(async () => null);
  vi.stubGlobal('window', { kq: { ipc } });
  vi.stubGlobal('document', { hasFocus: () => false, hidden: true });
  class Notice {
    static requestPermission = async () => 'granted';
    close = () => {};
  }
  vi.stubGlobal('Notification', Notice);
  const { callUser } = await import('./desktopNotice');
  const notice = await callUser('photos.zip has arrived');
  notice!.onclick!({} as Event);
  expect(ipc).toHaveBeenLastCalledWith('app:focus-main-window', null);
});
