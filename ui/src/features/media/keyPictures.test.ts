import { expect, test } from 'vitest';
import { formatsIn } from './keyPictures';

const h264 = (text: string) => `00000001${text}`;
const usual = h264('6742c028da01e0089f961000000300100000030328f1832a');

test.each([
  ['VP8', '5004009d012a80073804', '1920x1080'],
  ['VP8 that is to be scaled up', '5004009d012a80c738c4', '1920x1080'],
  ['VP8, too large', '1004009d012a403f403f', '16192x16192'],
  ['VP8 between key pictures', '5104009d012a403f403f', ''],
  ['VP9', '824983420077f0', ''],
  ['H.264', `${usual}${h264('68ce0fc8')}${h264('65b8')}`, '1920x1088'],
  ['H.264 between key pictures', h264('419a0267'), ''],
  ['H.264, interlaced', h264('674d4028f403c0227ee1000003000100'), '1920x1088'],
  [
    'H.264 with scaling lists',
    h264('67640028ad94747610e2315140faebaebaebaebae08d4299a6805005b9'),
    '1280x720',
  ],
  ['H.264 with 4:4:4 colours', h264('67f40028919680780227e2610000030001'), '1920x1088'],
  ['H.264, too large', h264('6742c03eda003f4007e9a1000003000100'), '16192x16192'],
  ['H.264, too large further on', `${usual}0000016742c03eda003f4007e9a1`, '1920x1088 16192x16192'],
  ['H.264 with 10 bits', h264('676e0028a6cb403c0113f2c20000030002'), '1920x1088 with 10 bits'],
  ['H.264 that decoders can read in two ways', h264('6742c028d000000300da01e0089f96'), 'InfinityxInfinity'],
])('%s', (_, bytes, formats) => {
  const found = formatsIn(Uint8Array.from(Buffer.from(bytes, 'hex')));
  const shown = found.map(
    ({ width, height, bits }) => `${width}x${height}${bits > 8 ? ` with ${bits} bits` : ''}`,
  );
  expect(shown.join(' ')).toBe(formats);
});
