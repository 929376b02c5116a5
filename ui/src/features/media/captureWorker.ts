import type { CaptureOrder, Size } from './capture';

// Turns the messages of a capture into pictures and sound of a track. In a thread of its own, so that pictures never
// wait for the page. The messages are described in src/features/media/README.md of the backend.

const headerSize = 24;
const colorSpace: VideoColorSpaceInit = {
  matrix: 'smpte170m',
  primaries: 'bt709',
  transfer: 'iec61966-2-1',
  fullRange: false,
};
// What stands still is sent again after so many ms: soon, so that it becomes sharp, then for whoever begins to watch,
// and at last hardly ever, since each time costs as much as a change.
const pauses = [300, 400, 1000, 1000, 1000, 1000];
const lastPause = 5000;
const soundDelay = 15; // ms that sound takes longer on its way: pictures with sound wait for it
let beginAgain = () => {}; // somebody has begun to watch

onmessage = ({ data }: MessageEvent<CaptureOrder | 'watched'>) => {
  if (data === 'watched') return beginAgain();
  const { address, video, audio } = data;
  const pictures = video.getWriter();
  const sounds = audio?.getWriter();
  const socket = new WebSocket(address);
  socket.binaryType = 'arraybuffer';

  let last: { frame: VideoFrame; at: number } | null = null;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const show = (frame: VideoFrame, repeats: number) => {
    last?.frame.close();
    last = { frame: frame.clone(), at: performance.now() };
    const write = () => void pictures.write(frame).catch(() => frame.close());
    if (sounds) setTimeout(write, soundDelay);
    else write();
    clearTimeout(timer);
    timer = setTimeout(() => repeat(repeats + 1), pauses[repeats] ?? lastPause);
  };
  const repeat = (repeats: number) => {
    if (!last) return;
    const timestamp = last.frame.timestamp + Math.round(1000 * (performance.now() - last.at));
    show(new VideoFrame(last.frame, { timestamp }), repeats);
  };
  beginAgain = () => repeat(0);

  socket.onmessage = ({ data }: MessageEvent<ArrayBuffer>) => {
    const header = new DataView(data, 0, headerSize);
    const size = [header.getUint32(8, true), header.getUint32(12, true)] as const;
    const timestamp = Number(header.getBigInt64(16, true));
    if (header.getUint32(0, true) === 0) {
      const [codedWidth, codedHeight] = size;
      if (last?.frame.codedWidth !== codedWidth || last.frame.codedHeight !== codedHeight)
        postMessage({ width: codedWidth, height: codedHeight } satisfies Size);
      const content = new Uint8Array(data, headerSize);
      show(new VideoFrame(content, { format: 'I420', codedWidth, codedHeight, timestamp, colorSpace }), 0);
      socket.send('picture');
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
      sounds?.write(sound).catch(() => sound.close());
      socket.send('sound');
    }
  };
  socket.onclose = () => {
    clearTimeout(timer);
    last?.frame.close();
    close();
  };
};
