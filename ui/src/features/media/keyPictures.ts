import type { Size } from './capture';

// Reads how large the pictures of a video are from its encoded data, before the browser decodes it.

export interface PictureFormat extends Size {
  bits: number; // for each colour
}

// Whether a picture is too large to be shown. WebRTC would accept it, but each such picture would take
// gigabytes of memory.
export const isTooLarge = ({ width = 0, height = 0 }: { width?: number; height?: number }) =>
  Math.max(width, height) > 8192 || Math.min(width, height) > 4320;

// Returns why the browser must not decode such pictures, as the key of the text for the user. The browsers agree on
// 8 bits for each colour. If a stream has more nevertheless, some of them crash.
export const refusalOf = (format: PictureFormat): Refusal | undefined =>
  isTooLarge(format) ? 'media.tooLarge' : format.bits > 8 ? 'media.watchEnded' : undefined;
export type Refusal = 'media.tooLarge' | 'media.watchEnded';

// Returns the formats that stand in a piece of VP8 or H.264 video. VP8 has one in each key picture, H.264 can have
// several anywhere. The pictures that follow have the same size, until there is another one.
export function formatsIn(bytes: Uint8Array): PictureFormat[] {
  const [tag = 1, , , first, second, third] = bytes;
  // The browser begins each piece of H.264 with these bytes, with which no other video can begin.
  if (tag === 0 && bytes[1] === 0 && bytes[2] === 0 && first === 1) return h264Formats(bytes);
  const isKey = (tag & 1) === 0;
  if (!isKey || first !== 0x9d || second !== 0x01 || third !== 0x2a) return [];
  const side = (at: number) => (bytes[at]! | (bytes[at + 1]! << 8)) & 0x3fff;
  return [{ width: side(6), height: side(8), bits: 8 }];
}

const parameterSet = 7; // the type of the units of H.264 that contain a size

function h264Formats(bytes: Uint8Array): PictureFormat[] {
  const found = [];
  for (let at = bytes.indexOf(1, 2); at >= 0; at = bytes.indexOf(1, at + 1)) {
    const isStart = bytes[at - 1] === 0 && bytes[at - 2] === 0;
    if (isStart && (bytes[at + 1]! & 31) === parameterSet) found.push(readParameterSet(bytes, at + 2));
  }
  return found;
}

// the profiles of H.264 whose parameter sets also say how colours are stored
const withColours = [44, 83, 86, 100, 110, 118, 122, 128, 138, 144, 244];

function readParameterSet(bytes: Uint8Array, start: number): PictureFormat {
  let [at, left] = [start, 8];
  let isOdd = false;
  const bit = () => {
    if (left === 0) {
      // No encoder writes two zeros in a row this early. Decoders may read on differently after them, and find
      // another size.
      isOdd ||= !bytes[at] && !bytes[at + 1];
      at++;
      left = 8;
    }
    return (bytes[at]! >> --left) & 1;
  };
  const bits = (count: number) => {
    let value = 0;
    for (let i = 0; i < count; i++) value = 2 * value + bit();
    return value;
  };
  // A number of variable length: the more zeros it begins with, the longer it is.
  const number = () => {
    let length = 0;
    while (length < 32 && !bit()) length++;
    return 2 ** length - 1 + bits(length);
  };
  const skip = (count: number) => {
    for (let i = 0; i < count; i++) number();
  };
  const skipScaling = (size: number) => {
    let [last, next] = [8, 8];
    for (let i = 0; i < size && next; i++) {
      const change = number();
      next = (last + (change % 2 ? (change + 1) / 2 : -change / 2) + 256) % 256;
      last = next || last;
    }
  };

  const profile = bits(8);
  bits(16);
  skip(1);
  let depth = 8;
  if (withColours.includes(profile)) {
    const chroma = number();
    if (chroma === 3) bit();
    depth += Math.max(number(), number());
    bit();
    const lists = !bit() ? 0 : chroma === 3 ? 12 : 8;
    for (let i = 0; i < lists; i++) if (bit()) skipScaling(i < 6 ? 16 : 64);
  }
  skip(1);
  const order = number();
  if (order === 0) skip(1);
  if (order === 1) {
    bit();
    skip(2);
    skip(Math.min(number(), 255));
  }
  skip(1);
  bit();
  const width = 16 * (number() + 1);
  const height = 16 * (number() + 1) * (bit() ? 1 : 2);
  return isOdd ? { width: Infinity, height: Infinity, bits: depth } : { width, height, bits: depth };
}
