import { beforeEach, expect, test, vi } from 'vitest';
import { message, playBackend } from '../../../dev/playedBackend';

let backend: ReturnType<typeof playBackend>;
let shown: { title: string; isOpen: boolean; click: () => void }[];
let tellWindow: (event: 'focus' | 'blur') => void;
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
    onclick = () => {};
    constructor(title: string) {
      shown.push((this.notice = { title, isOpen: true, click: () => this.onclick() }));
    }
    close = () => (this.notice.isOpen = false);
  }
  const listeners: [string, () => void][] = [];
  const addEventListener = (event: string, act: () => void) => listeners.push([event, act]);
  tellWindow = (event) => listeners.forEach(([name, act]) => name === event && act());
  vi.stubGlobal('Notification', Notice);
  vi.stubGlobal('window', { kq: backend.door, addEventListener });
  vi.stubGlobal('document', { hasFocus: () => false, hidden: true, addEventListener: () => {} });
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

  // If there are too many conversations, a new message is only shown in the event log. It counts as read when
  // the user returns to the window. So the next message causes a notification again.
  const { chat } = servers.serverById('c1')!;
  await vi.waitFor(() => expect(chat.state.get().privates).toHaveLength(20));
  for (const id of chat.state.get().privates) chat.open(id);
  tellWindow('focus');
  await vi.waitFor(() => expect(open()).toEqual(['Friend']));
  write('c1', 'Ana');
  await vi.waitFor(() => expect(shown.at(-1)?.title).toBe('Ana'));
  await backend.door.ipc('connection:disconnect', { connectionId: 'c1' });
  await vi.waitFor(() => expect(shown.at(-1)?.isOpen).toBe(false));
});

test('a notification closes once its message is read, and the next message opens another', async () => {
  const { chat } = servers.serverById('c1')!;
  for (const leaves of [
    () => chat.open('pm-uid-Ben'), // reads the message
    () => tellWindow('blur'), // has been at the window, but has not read it
  ]) {
    write('c1', 'Ben');
    await vi.waitFor(() => expect(chat.unread()).toBe(1));
    await vi.waitFor(() => expect(open()).toEqual(['Ben']));
    leaves();
    expect(open()).toEqual([]);
    chat.open('log');
  }
  write('c1', 'Ben');
  await vi.waitFor(() => expect(open()).toEqual(['Ben']));

  // After a click on it, the user answers on purpose, whatever they have typed here by mistake before.
  const { addStrayLetters, hasStrayLetters } = await import('../../actions/strayLetters');
  addStrayLetters();
  shown.at(-1)!.click();
  expect(hasStrayLetters()).toBe(false);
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
