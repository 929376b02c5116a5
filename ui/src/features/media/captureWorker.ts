import type { CaptureHint, CaptureOrder, Size } from './capture';

// Receives the pictures and the sound of a capture as messages, and writes them to media tracks. It runs in
// its own thread, so that pictures never wait for the page. The messages are described in
// src/features/media/README.md of the backend.

interface Picture {
  content: Uint8Array;
  codedWidth: number;
  codedHeight: number;
  timestamp: number;
  at: number; // `performance.now()` when the picture arrived
}

const headerSize = 24;
const colorSpace: VideoColorSpaceInit = {
  matrix: 'smpte170m',
  primaries: 'bt709',
  transfer: 'iec61966-2-1',
  fullRange: false,
};
// If the picture does not change, the last one is sent again and again, with growing pauses. The first
// repeats come quickly, because the picture may be blurred after fast changes. The next ones come once a
// second, for new viewers. Later repeats are rarer, to save processor time. But the pause must stay below 3
// s: after that, viewers request a complete new picture, which costs more and is less sharp.
const mostSoon = 10;
const soon = 100; // ms between the quick repeats of the last picture
const pauses = [1000, 1000, 1000, 1000];
const lastPause = 2500;

const longestStart = 1000; // ms to wait for the first picture
const previewPause = 1000; // ms between two pictures of the preview
const previewSide = 128; // pixels of the longer side

const soundDelay = 45; // ms; sound arrives later than pictures, so pictures are delayed as well
let rest = (_isResting: boolean) => {};
let hold = (_isHeld: boolean) => {};

onmessage = ({ data }: MessageEvent<CaptureOrder | CaptureHint>) => {
  if (typeof data === 'boolean') return rest(data);
  if (typeof data === 'string') return hold(data === 'hold');
  const { address, video, audio, preview } = data;
  const pictures = video.getWriter();
  const sounds = audio?.getWriter();
  const socket = new WebSocket(address);
  socket.binaryType = 'arraybuffer';

  let last: Picture | null = null;
  // If no picture arrives, for example because the window is minimised, the viewers see black. Otherwise they
  // would go on seeing what the user has shared before.
  let timer = setTimeout(() => show((last = black())), longestStart);
  let owed = 0; // how many times the last picture still has to be repeated quickly
  let repeats = 0;
  let hasSound = false; // whether any sound has arrived
  const show = (picture: Picture) => {
    const frame = frameOf(picture);
    const write = () => void pictures.write(frame).catch(() => frame.close());
    if (hasSound) setTimeout(write, soundDelay);
    else write();
    clearTimeout(timer);
    timer = setTimeout(repeat, owed > 0 ? soon : (pauses[repeats] ?? lastPause));
  };
  const repeat = () => {
    if (!last) return;
    if (owed > 0) owed--;
    else repeats++;
    touch(last);
    show(last);
  };

  // Flow control: this worker confirms each picture that it receives from the backend. Without confirmations,
  // the backend sends only a few pictures and then ends the capture.
  let unconfirmed = 0;
  let resting: ReturnType<typeof setInterval> | undefined;
  const confirm = (most: number) => {
    for (; unconfirmed > 0 && most > 0; unconfirmed--, most--) socket.send('picture');
  };
  rest = (isResting) => {
    if (isResting) {
      // a second call of `rest(true)` must not start a second timer
      resting ??= setInterval(() => confirm(1), 1000);
      return;
    }
    clearInterval(resting);
    resting = undefined;
    confirm(Infinity);
    owed = mostSoon;
    repeats = 0;
    repeat();
  };

  let nextPreview: ReturnType<typeof setTimeout> | undefined;
  const drawPreview = () => {
    nextPreview = undefined;
    const frame = frameOf(shrink(last!));
    preview.width = frame.codedWidth;
    preview.height = frame.codedHeight;
    preview.getContext('2d')!.drawImage(frame, 0, 0);
    frame.close();
  };

  const take = (picture: Picture) => {
    const { codedWidth, codedHeight } = picture;
    if (last?.codedWidth !== codedWidth || last.codedHeight !== codedHeight)
      postMessage({ width: codedWidth, height: codedHeight } satisfies Size);
    nextPreview ??= setTimeout(drawPreview, last ? previewPause : 0);
    last = picture;
    owed = Math.min(owed + 1, mostSoon);
    repeats = 0;
    show(picture);
  };

  // Freezes the picture for the viewers, or ends the freeze. During a freeze, new pictures are not sent, and
  // only the newest one is stored. When the freeze ends, this picture may still show what the viewers must
  // not see. So `goOn` waits up to 3 s for a newer one.
  let isHeld = false;
  let newest: Picture | null = null;
  let vanishing: ReturnType<typeof setTimeout> | undefined;
  hold = (isToHold) => {
    clearTimeout(vanishing);
    isHeld = true;
    confirm(Infinity);
    if (!isToHold) goOn(6);
  };
  const goOn = (looks: number) => {
    if (looks > 0 && newest && performance.now() - newest.at > 500) {
      vanishing = setTimeout(goOn, 500, looks - 1);
      return;
    }
    isHeld = false;
    if (newest) take(newest);
    newest = null;
  };

  socket.onmessage = ({ data }: MessageEvent<ArrayBuffer>) => {
    const header = new DataView(data, 0, headerSize);
    const size = [header.getUint32(8, true), header.getUint32(12, true)] as const;
    const timestamp = Number(header.getBigInt64(16, true));
    if (header.getUint32(0, true) === 0) {
      const [codedWidth, codedHeight] = size;
      const content = new Uint8Array(data, headerSize);
      const picture = { content, codedWidth, codedHeight, timestamp, at: performance.now() };
      if (isHeld) newest = picture;
      else take(picture);
      unconfirmed++;
      if (!resting || isHeld) confirm(1);
    } else {
      const [numberOfFrames, numberOfChannels] = size;
      const samples = new Float32Array(data, headerSize);
      const block = {
        format: 'f32',
        sampleRate: 48_000,
        numberOfFrames,
        numberOfChannels,
        timestamp,
      } as const;
      const sound = new AudioData({ ...block, data: samples });
      hasSound = true;
      sounds?.write(sound).catch(() => sound.close());
      socket.send('sound');
    }
  };
  socket.onclose = () => {
    clearTimeout(timer);
    close();
  };
};

function black(): Picture {
  const [codedWidth, codedHeight] = [1280, 720];
  const content = new Uint8Array((codedWidth * codedHeight * 3) / 2).fill(128, codedWidth * codedHeight);
  return { content, codedWidth, codedHeight, timestamp: 0, at: performance.now() };
}

function frameOf({ content, codedWidth, codedHeight, at, timestamp: taken }: Picture): VideoFrame {
  const timestamp = taken + Math.round(1000 * (performance.now() - at));
  return new VideoFrame(content, { format: 'I420', codedWidth, codedHeight, timestamp, colorSpace });
}

// Scales a picture down for the preview by skipping pixels. This is much faster than the browser's scaling.
function shrink(picture: Picture): Picture {
  const scale = Math.min(1, previewSide / Math.max(picture.codedWidth, picture.codedHeight));
  const side = (length: number) => Math.max(2, 2 * Math.round((length * scale) / 2));
  const [codedWidth, codedHeight] = [side(picture.codedWidth), side(picture.codedHeight)];
  const content = new Uint8Array((codedWidth * codedHeight * 3) / 2);
  let [from, to] = [0, 0];
  for (const part of [1, 2, 2]) {
    const [width, height] = [picture.codedWidth / part, picture.codedHeight / part];
    const [columns, rows] = [codedWidth / part, codedHeight / part];
    for (let y = 0; y < rows; y++) {
      const row = from + width * Math.floor((y * height) / rows);
      for (let x = 0; x < columns; x++)
        content[to++] = picture.content[row + Math.floor((x * width) / columns)]!;
    }
    from += width * height;
  }
  return { ...picture, content, codedWidth, codedHeight };
}

// Changes every 64th pixel so little that nobody can see it. Without a change, the encoder would skip a
// repeated picture, even if it has sent the first one blurred.
function touch({ content, codedWidth: width, codedHeight: height }: Picture): void {
  for (let y = 0; y < height; y += 8) for (let i = y * width; i < (y + 1) * width; i += 8) content[i]! ^= 1;
}
