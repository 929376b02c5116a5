import { beforeEach, expect, test, vi } from 'vitest';
import { message, playBackend } from '../../../dev/playedBackend';

let backend: ReturnType<typeof playBackend>;
let shown: { title: string; isOpen: boolean }[];
let come: (event?: string) => void; // the user comes to the window
const away = { hasFocus: () => false, hidden: true, fullscreenElement: null };
let time = 0; // of the last message
let servers: typeof import('../../stores/servers');

const open = () => shown.filter(({ isOpen }) => isOpen).map(({ title }) => title);
const write = (connectionId: string, from: string) =>
  backend.emit('chat:on-message', {
    ...message('hi', `pm-uid-${from}`, from, false, (time += 1_000)),
    connectionId,
    targetMode: 1,
  });

beforeEach(async () => {
  vi.resetModules();
  backend = playBackend();
  shown = [];
  class Notice {
    static requestPermission = () => Promise.resolve('granted');
    private notice: (typeof shown)[number];
    private isShown = false;
    onshow = () => {};
    constructor(title: string) {
      shown.push((this.notice = { title, isOpen: true }));
      setTimeout(() => {
        this.isShown = true;
        this.onshow();
      });
    }
    close = () => void (this.notice.isOpen &&= !this.isShown);
  }
  const listeners: [string, () => void][] = [];
  const addEventListener = (event: string, act: () => void) => listeners.push([event, act]);
  come = (event = 'focus') => {
    Object.assign(document, { hasFocus: () => true, hidden: false, fullscreenElement: null });
    listeners.forEach(([name, act]) => name === event && act());
  };
  vi.stubGlobal('Notification', Notice);
  vi.stubGlobal('window', { kq: backend.door, addEventListener });
  vi.stubGlobal('document', { ...away, addEventListener: () => {} });
  servers = await import('../../stores/servers');
  servers.startServers();
  (await import('./privateNotices')).tellMessages();
  await vi.waitFor(() => expect(servers.connections.get().active?.tree.self.get()?.name).toBe('Mira'));
});

test('messages from hundreds of people do not open hundreds of notifications', async () => {
  for (let i = 0; i < 300; i++) write('c1', `stranger${i}`);
  write('c2', 'Friend');
  await vi.waitFor(() => expect(shown.at(-1)?.title).toBe('Friend'));
  expect(shown).toHaveLength(21);

  come();
  await vi.waitFor(() => expect(open()).toEqual([]));
  Object.assign(document, away);
  write('c1', 'Ana');
  await vi.waitFor(() => expect(open()).toEqual(['Ana']));
});

test('each message replaces the notification of the last one, until the user comes to the window', async () => {
  write('c1', 'Ben');
  write('c1', 'Ben');
  write('c1', 'Ana');
  await vi.waitFor(() => expect(open()).toEqual(['Ben', 'Ana']));
  write('c1', 'Ben');
  await vi.waitFor(() => expect(open()).toEqual(['Ana', 'Ben']));
  write('c1', 'Ben');
  await new Promise((done) => setTimeout(done, 20));
  expect(shown, 'not for each of many messages').toHaveLength(4);

  // A message that arrives just before the user comes leaves no notification either.
  write('c1', 'Ana');
  come();
  await vi.waitFor(() => expect(shown).toHaveLength(5));
  await vi.waitFor(() => expect(open()).toEqual([]));

  // While something fills the screen, the user does not see the window.
  Object.assign(document, { fullscreenElement: {} });
  write('c1', 'Ben');
  await vi.waitFor(() => expect(open()).toEqual(['Ben']));
  come('fullscreenchange');
  await vi.waitFor(() => expect(open()).toEqual([]));
});

test('if the task bar shows the message, screen readers tell who has written', async () => {
  Object.assign(document, { hidden: false });
  const { announced } = await import('../../stores/dialogs');
  backend.answers['app:shows-attention'] = () => true;
  write('c1', 'Ben');
  await vi.waitFor(() => expect(announced.get().map(({ text }) => text)).toEqual(['chat.hasWritten']));
  expect(shown).toEqual([]);

  for (let i = 0; i < 7; i++) {
    write('c1', 'Ben');
    await new Promise((done) => setTimeout(done, 20));
  }
  expect(announced.get(), 'not each time').toHaveLength(3);
});
