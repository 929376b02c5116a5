import '../src/features/media/channels';
import type { Source } from '../src/features/media/channels';
import type { Answers } from './played';

const drawing = (color: string) =>
  `data:image/svg+xml,${encodeURIComponent(
    `<svg xmlns="http://www.w3.org/2000/svg" width="320" height="180"><rect width="320" height="180" fill="${color}"/><rect x="20" y="20" width="200" height="12" fill="white"/><rect x="20" y="48" width="280" height="8" fill="white" opacity=".6"/></svg>`,
  )}`;

const sources: Source[] = [
  { id: 'screen:0:0', kind: 'screen', label: 'Bildschirm 1', thumbnail: drawing('#35506e') },
  { id: 'screen:1:0', kind: 'screen', label: 'Bildschirm 2', thumbnail: drawing('#5b4a6e') },
  {
    id: 'window:7:0',
    kind: 'window',
    label: 'Protokoll vom Donnerstag – Textverarbeitung',
    thumbnail: drawing('#6e5a35'),
  },
  { id: 'window:8:0', kind: 'window', label: 'Rechner' },
];

export function playMedia(): Answers {
  return {
    'media:list-sources': () => sources,
    'media:get-video-permissions': () => ({ screen: true, camera: true, maxKbps: null }),
    'media:list-broadcasts': () => [],
  };
}
