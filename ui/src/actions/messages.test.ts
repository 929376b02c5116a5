import { expect, test, vi } from 'vitest';
import { playBackend } from '../../dev/playedBackend';

test('of one who writes without a pause no more than a moment is lost with the page', async () => {
  const backend = playBackend();
  vi.stubGlobal('window', { kq: backend.door, addEventListener: () => {} });
  vi.stubGlobal('document', { documentElement: {}, hasFocus: () => true });
  vi.stubGlobal('BroadcastChannel', class {});
  const { keepDraft } = await import('./messages');
  const { serverById, startServers } = await import('../stores/servers');
  startServers();
  await vi.waitFor(() => expect(serverById('c1')?.tree.isLoaded).toBe(true));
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
