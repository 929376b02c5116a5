import { expect, test, vi } from 'vitest';
import { playBackend } from '../../../dev/playedBackend';

test('nothing is replaced unasked, neither by what is there nor by another of the same name', async () => {
  const backend = playBackend();
  vi.stubGlobal('window', { kq: backend.door, addEventListener: () => {} });
  const { FileBrowser } = await import('./fileBrowser');
  const { dialogs } = await import('../../stores/dialogs');
  backend.answers['connection:list-channel-files'] = () => [
    { name: 'plan.txt', type: 'file', size: 1, path: '/' },
  ];
  const browser = new FileBrowser('c1', 'ch-2', 'Lobby');
  const sent = () =>
    backend.calls
      .splice(0)
      .filter(({ channel }) => channel === 'connection:upload-channel-file')
      .map(({ payload }) => (payload as { sourcePath: string }).sourcePath);

  await browser.uploadPaths(['/a/new.txt']);
  await vi.waitFor(() => expect(sent()).toEqual(['/a/new.txt']));
  await browser.uploadPaths(['/a/readme.txt', '/b/readme.txt', '/b/Plan.txt']);
  expect(sent()).toEqual([]);
  const [, onlyNew] = dialogs.get()[0]!.buttons;
  onlyNew!.run!('');
  await vi.waitFor(() => expect(sent()).toEqual(['/a/readme.txt']));
});
