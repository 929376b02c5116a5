import * as buffer from 'node:buffer';
import { expect, test, vi } from 'vitest';
import { playBackend } from '../../../../dev/playedBackend';
import { voiceState } from '../../../../dev/world';

test('a text is sent after its picture, and returns to the message field if the picture fails', async () => {
  const backend = playBackend();
  vi.stubGlobal('window', { kq: backend.door, addEventListener: () => {} });
  vi.stubGlobal('document', { hasFocus: () => true });
  // older versions of Node.js have no global `File`, only the one in the module `buffer`
  vi.stubGlobal('File', buffer.File);
  const { connections, startServers } = await import('../../../stores/servers');
  const { attachmentsOf, sendAttachments } = await import('./sendAttachments');
  startServers();
  const server = await vi.waitFor(() => {
    const { active } = connections.get();
    expect(active).toBeTruthy();
    return active!;
  });
  const attachments = attachmentsOf(server, 'ch-1');
  const said = () =>
    backend.calls.filter(({ channel }) => channel === 'chat:send-message').map(({ payload }) => payload);

  attachments.change({ files: [new File(['x'], 'flat.png', { type: 'image/png' })] });
  backend.answers['chat:upload-image'] = () => Promise.reject(new Error('full'));
  await sendAttachments(server, 'ch-1', 'My new flat');
  expect(said()).toEqual([]);
  expect(attachments.get()).toMatchObject({ sending: [], failure: 'full', unsaid: 'My new flat' });

  backend.answers['chat:upload-image'] = () => ({ cid: 1, path: '/chat-images', name: 'a.png', size: 1 });
  await sendAttachments(server, 'ch-1', 'My new flat');
  expect(said()).toMatchObject([{ text: '[img]1/chat-images/a.png[/img]' }, { text: 'My new flat' }]);
  expect(attachments.get()).toMatchObject({ files: [], failure: '', unsaid: '' });

  // The user sends a second picture while the first is on its way. If the first fails, the second does not overtake
  // it.
  const files = ['hall.png', 'kitchen.png'].map((name) => new File(['x'], name));
  const stored = backend.answers['chat:upload-image'];
  const sendBoth = async (answer: typeof stored) => {
    backend.calls.length = 0;
    backend.answers['chat:upload-image'] = answer;
    attachments.change({ files: files.slice(0, 1) });
    const sent = sendAttachments(server, 'ch-1', 'The hall');
    attachments.change({ files });
    await sendAttachments(server, 'ch-1', 'The kitchen');
    await sent;
  };
  await sendBoth(() => Promise.reject(new Error('full')));
  expect(said()).toEqual([]);
  expect(attachments.get()).toEqual({ files, sending: [], failure: 'full', unsaid: 'The hall\nThe kitchen' });
  await sendBoth(stored);
  const picture = { text: '[img]1/chat-images/a.png[/img]' };
  expect(said()).toMatchObject([picture, { text: 'The hall' }, picture, { text: 'The kitchen' }]);

  // Many pictures are no flood of requests.
  attachments.change({ files: Array.from({ length: 12 }, () => new File(['x'], 'party.png')) });
  const begin = performance.now();
  await sendAttachments(server, 'ch-1', '');
  expect(performance.now() - begin).toBeGreaterThan(400);

  // The tab connects to another server before the message is sent. The people on that server must not get the
  // message.
  backend.emit('connection:on-connections-changed', {
    activeConnectionId: server.id,
    microphone: voiceState,
    connections: connections.get().list.map((each) => ({ ...each, address: 'other.example' })),
  });
  backend.calls.length = 0;
  await sendAttachments(server, 'ch-1', 'The key lies under the mat');
  expect(said()).toEqual([]);
});
