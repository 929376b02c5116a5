import { expect, test, vi } from 'vitest';
import { playBackend } from '../../../dev/playedBackend';
import type { ChatMessage } from '../../backend/chat';

test('a deleted message takes its own pictures along, and those of nobody else', async () => {
  const backend = playBackend();
  vi.stubGlobal('window', { kq: backend.door, addEventListener: () => {} });
  vi.stubGlobal('document', { documentElement: {}, hasFocus: () => true });
  const { askDeleteMessage } = await import('./askDelete');
  const { dialogs, notices } = await import('../../stores/dialogs');
  const { serverById, startServers } = await import('../../stores/servers');
  startServers();
  await vi.waitFor(() => expect(serverById('c1')?.tree.isLoaded).toBe(true));
  const server = serverById('c1')!;

  const message = (timestamp: number, ...pictures: string[]): ChatMessage => ({
    id: `${timestamp}`,
    channelId: 'ch-1',
    timestamp,
    author: 'Ana',
    text: pictures.map((place) => `[img]${place}[/img]`).join(''),
    connectionId: 'c1',
  });
  const now = 1_800_000_000_000;
  const [mine, theirs, elsewhere] = ['a', 'b', 'c'].map((end) => `img-${now - 5_000}-${end}.png`);
  const deleted = message(
    now,
    `1/chat-images/${mine}`,
    `1/chat-images/${theirs}`,
    `2/chat-images/${elsewhere}`,
    `1/chat-images/img-${now - 86_400_000}-d.png`, // its message is no longer on the page
    '1/chat-images/folder',
  );
  for (const each of [deleted, message(now + 1, `1/chat-images/${theirs}`)])
    server.chat.addMessage(each, true);
  const removed: unknown[] = [];
  backend.answers['chat:delete-channel-message'] = () => null;
  backend.answers['connection:delete-channel-file'] = ({ channelId, path, name }) => {
    removed.push([channelId, path, name]);
    throw new Error('locked');
  };
  askDeleteMessage(server, deleted);
  await dialogs.get().at(-1)!.buttons.at(-1)!.run!('');
  await vi.waitFor(() => expect(notices.get()).toHaveLength(1));
  expect(notices.get()[0]!.text).toContain('deleteMessage.pictureStays');
  expect(removed).toEqual([['ch-1', '/chat-images', mine]]);

  // The server's clock is a day late.
  const own = { ...message(now - 86_400_000, `1/chat-images/${mine}`), own: true };
  askDeleteMessage(server, own);
  await dialogs.get().at(-1)!.buttons.at(-1)!.run!('');
  await vi.waitFor(() => expect(removed).toHaveLength(2));
});
