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
  const deleted = message(1, '1/chat-images/mine', '1/chat-images/theirs', '2/chat-images/elsewhere');
  for (const each of [deleted, message(2, '1/chat-images/theirs')]) server.chat.addMessage(each, true);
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
  expect(removed).toEqual([['ch-1', '/chat-images', 'mine']]);
});
