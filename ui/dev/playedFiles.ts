import '../src/features/icons/channels';
import type { Answers, PlayedBackend } from './playedBackend';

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

// The icons, avatars and files of a played server.
export function playFiles(emit: PlayedBackend['emit']): Answers {
  let icons = Array.from({ length: 40 }, (_, i) => ({ id: 4_000_000 + i * 7, size: 400 + i * 91 }));
  const later = <T>(answer: T, milliseconds: number) =>
    new Promise<T>((resolve) => setTimeout(() => resolve(answer), milliseconds));
  return {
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
