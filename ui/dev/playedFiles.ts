import '../src/windows/chat/pictures/channels';
import '../src/backend/icons';
import type { FileEntry, TransferProgress } from '../src/backend/files';
import type { Answers, PlayedBackend } from './played';

const svg = (inside: string, size = 16) =>
  `data:image/svg+xml,${encodeURIComponent(`<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${size} ${size}">${inside}</svg>`)}`;
const color = (seed: number, light = 55) => `hsl(${(seed * 137) % 360}, 65%, ${light}%)`;
const icon = (id: number) =>
  svg(
    id % 3 === 0
      ? `<path d="M8 1l2 5h5l-4 3 2 6-5-4-5 4 2-6-4-3h5z" fill="${color(id)}"/>`
      : id % 3 === 1
        ? `<circle cx="8" cy="8" r="6.5" fill="${color(id)}"/><circle cx="8" cy="8" r="3" fill="white"/>`
        : `<rect x="1.5" y="3" width="13" height="10" rx="2" fill="${color(id)}"/><path d="M4 6h8M4 9h5" stroke="white"/>`,
  );
const face = (seed: number) =>
  svg(
    `<rect width="64" height="64" fill="${color(seed, 40)}"/><circle cx="32" cy="26" r="13" fill="${color(seed, 80)}"/><path d="M6 64c4-18 14-24 26-24s22 6 26 24z" fill="${color(seed, 70)}"/>`,
    64,
  );

const view = svg(
  '<rect width="64" height="44" fill="#24476b"/><circle cx="46" cy="12" r="6" fill="#ffd9a0"/><path d="M0 34l14-12 12 9 14-15 24 18v10H0z" fill="#12263d"/>',
  64,
).replace('0%200%2064%2064', '0%200%2064%2044');

// The icons, avatars and files of the mock server.
export function playFiles(emit: PlayedBackend['emit']): Answers {
  let icons = Array.from({ length: 40 }, (_, i) => ({ id: 4_000_000 + i * 7, size: 400 + i * 91 }));
  const entry = (name: string, size = 0, days = 3): FileEntry => ({
    name,
    type: size ? 'file' : 'directory',
    size,
    path: '/',
    datetime: 1_766_000_000 - days * 86_400,
  });
  let files = [
    entry('Aufnahmen'),
    entry('chat-images', 0, 1),
    entry('Spielplan 2026.pdf', 2_345_678, 9),
    entry('Regeln.txt', 4_211, 120),
    entry('Hafen bei Nacht – die lange Fassung mit allen Strophen und dem Chor am Ende.flac', 48_000_000, 30),
    ...Array.from({ length: 14 }, (_, i) => entry(`Runde ${i + 1}.ogg`, 3_000_000 + i * 250_000, i)),
  ];
  let transfers = 0;
  // While the file window is open, there is always a transfer in progress.
  function transfer(name: string, direction: 'upload' | 'download', totalBytes = 48_000_000): Promise<null> {
    const id = ++transfers;
    let bytesTransferred = 0;
    const tell = (status: TransferProgress['status'], error?: string) =>
      emit('connection:on-file-transfer-progress', {
        id,
        connectionId: 'c1',
        direction,
        name,
        path: `/${name}`,
        bytesTransferred,
        totalBytes,
        percent: Math.round((100 * bytesTransferred) / totalBytes),
        status,
        words: error,
      });
    return new Promise((done, fail) => {
      tell('running');
      const timer = setInterval(() => {
        bytesTransferred = Math.min(totalBytes, bytesTransferred + 400_000);
        tell('running');
        const isBroken = name.startsWith('kaputt') && bytesTransferred > 1_000_000;
        if (!isBroken && bytesTransferred < totalBytes) return;
        clearInterval(timer);
        tell(isBroken ? 'error' : 'finished', isBroken ? 'Verbindung geschlossen' : undefined);
        if (isBroken) fail(new Error('Verbindung geschlossen'));
        else done(null);
      }, 100);
    });
  }
  const later = <T>(answer: T, milliseconds: number) =>
    new Promise<T>((resolve) => setTimeout(() => resolve(answer), milliseconds));
  return {
    'connection:list-channel-files': ({ channelId, path }) =>
      channelId === 'ch-2' && path === '/' ? files : [],
    'connection:create-channel-folder': ({ name }) => ((files = [...files, entry(name)]), null),
    'connection:delete-channel-file': ({ name }) => (
      (files = files.filter((each) => each.name !== name)),
      null
    ),
    'connection:rename-channel-file': ({ name, newName }) => (
      (files = files.map((each) => (each.name === name ? { ...each, name: newName } : each))),
      null
    ),
    'connection:upload-channel-file': (file) =>
      transfer('name' in file ? file.name : file.sourcePath.split('/').at(-1)!, 'upload'),
    'connection:download-channel-file': ({ name }) => transfer(name, 'download'),
    'app:show-open-dialog': ({ multiSelections }) =>
      multiSelections
        ? ['/home/mira/Film.mkv', '/home/mira/kaputt.zip', '/home/mira/Brief.odt']
        : '/home/mira/a.png',
    'app:show-save-dialog': ({ defaultPath = '' }) => `/home/mira/${defaultPath}`,
    'chat:upload-image': ({ data }) => ({
      cid: 2,
      path: '/chat-images',
      name: `img-${data.length}.png`,
      size: data.length,
    }),
    'chat:fetch-image': ({ name }) => later(name.includes('gone') ? null : view, 80),
    'chat:preview-image': () => later(view, 80),
    'icons:resolve': ({ iconId }) => later({ status: 'loaded' as const, url: icon(iconId) }, 60),
    'icons:list': () => ({ icons, serverUniqueId: 'abc=' }),
    'icons:upload': () => {
      const id = 5_000_000 + icons.length;
      icons = [...icons, { id, size: 1234 }];
      emit('icons:on-changed', { iconId: id, action: 'uploaded' });
      return { iconId: id };
    },
    'icons:delete': ({ iconId }) => {
      icons = icons.filter(({ id }) => id !== iconId);
      emit('icons:on-changed', { iconId, action: 'deleted' });
      return null;
    },
    'connection:resolve-avatar': ({ avatarHash }) =>
      later({ status: 'loaded' as const, url: face(parseInt(avatarHash, 36)) }, 120),
  };
}
