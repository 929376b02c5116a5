import { expect, test, vi } from 'vitest';
import { message, playBackend } from '../../../dev/playedBackend';

test('messages from hundreds of people do not open hundreds of notifications', async () => {
  const backend = playBackend();
  const shown: { title: string; isOpen: boolean }[] = [];
  class Notice {
    static requestPermission = () => Promise.resolve('granted');
    private notice: (typeof shown)[number];
    constructor(title: string) {
      shown.push((this.notice = { title, isOpen: true }));
    }
    close = () => (this.notice.isOpen = false);
  }
  let comeBack = () => {};
  const addEventListener = (event: string, act: () => void) => {
    const before = comeBack;
    if (event === 'focus') comeBack = () => (before(), act());
  };
  vi.stubGlobal('Notification', Notice);
  vi.stubGlobal('window', { kq: backend.door, addEventListener });
  vi.stubGlobal('document', { hasFocus: () => false, hidden: true, addEventListener });
  const servers = await import('../../stores/servers');
  servers.startServers();
  (await import('./privateNotices')).tellMessages();
  await vi.waitFor(() => expect(servers.connections.get().active?.tree.self.get()?.name).toBe('Mira'));
  const write = (connectionId: string, from: string) =>
    backend.emit('chat:on-message', {
      ...message('hi', `pm-uid-${from}`, from, false, 1_000),
      connectionId,
      targetMode: 1,
    });

  for (let i = 0; i < 300; i++) write('c1', `stranger${i}`);
  write('c2', 'Friend');
  await vi.waitFor(() => expect(shown.at(-1)?.title).toBe('Friend'));
  expect(shown).toHaveLength(21);

  // If there are too many conversations, a new message is only shown in the event log. It counts as read when
  // the user returns to the window. So the next message causes a notification again.
  const { chat } = servers.serverById('c1')!;
  await vi.waitFor(() => expect(chat.state.get().privates).toHaveLength(20));
  for (const id of chat.state.get().privates) chat.open(id);
  comeBack();
  await vi.waitFor(() =>
    expect(shown.filter(({ isOpen }) => isOpen).map(({ title }) => title)).toEqual(['Friend']),
  );
  write('c1', 'Ana');
  await vi.waitFor(() => expect(shown.at(-1)?.title).toBe('Ana'));
  await backend.door.ipc('connection:disconnect', { connectionId: 'c1' });
  await vi.waitFor(() => expect(shown.at(-1)?.isOpen).toBe(false));
});
