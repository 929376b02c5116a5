import { expect, test, vi } from 'vitest';
import { playBackend } from '../../dev/playedBackend';

const backend = playBackend();
vi.stubGlobal('window', { kq: backend.door, addEventListener: () => {} });
vi.stubGlobal('document', { documentElement: {}, hasFocus: () => true });
vi.stubGlobal('BroadcastChannel', class {});
const { keepDraft, sendMessage } = await import('./messages');
const { serverById, startServers } = await import('../stores/servers');
const { notices } = await import('../stores/dialogs');
startServers();
await vi.waitFor(() => expect(serverById('c1')?.tree.isLoaded).toBe(true));

test('a user who has gone on to another conversation is told that their message did not arrive', async () => {
  const server = serverById('c1')!;
  backend.answers['chat:send-message'] = () => Promise.reject(new Error('full'));
  server.chat.open('ch-1');
  await sendMessage(server, 'ch-1', 'hello');
  expect(notices.get()).toEqual([]);
  const sent = sendMessage(server, 'ch-1', 'hello again');
  server.chat.open('server-root');
  await sent;
  expect(notices.get()).toMatchObject([{ text: expect.stringContaining('chat.unsent') }]);
});

test('a crash of the page loses only a moment of a draft, even if the user writes without a pause', () => {
  const kept = () =>
    backend.calls.flatMap(({ channel, payload }) =>
      channel === 'chat:keep-draft' ? [(payload as { text: string }).text] : [],
    );

  vi.useFakeTimers();
  const write = (text: string) => keepDraft(serverById('c1')!, 'ch-1', text);
  for (const text of ['D', 'De', 'Dea', 'Dear']) {
    write(text);
    vi.advanceTimersByTime(200);
  }
  expect(kept()).toEqual(['De', 'Dear']);
  write('Dear Ana');
  write('');
  vi.advanceTimersByTime(1000);
  expect(kept()).toEqual(['De', 'Dear', '']);
});
