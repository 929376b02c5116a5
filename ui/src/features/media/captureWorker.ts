import type { CaptureOrder } from './capture';

// Turns the messages of a capture into pictures and sound of a track. In a thread of its own, so that pictures never
// wait for the page. The messages are described in src/features/media/README.md of the backend.

const headerSize = 24;
const colorSpace: VideoColorSpaceInit = {
  matrix: 'smpte170m',
  primaries: 'bt709',
  transfer: 'iec61966-2-1',
  fullRange: false,
};
const repeatAfter = 1000; // ms; whoever begins to watch needs a picture, also of what stands still

onmessage = ({ data: { address, video, audio } }: MessageEvent<CaptureOrder>) => {
  const pictures = video.getWriter();
  const sounds = audio?.getWriter();
  const socket = new WebSocket(address);
  socket.binaryType = 'arraybuffer';

  let last: { frame: VideoFrame; at: number } | null = null;
  const show = (frame: VideoFrame) => {
    last?.frame.close();
    last = { frame: frame.clone(), at: performance.now() };
    pictures.write(frame).catch(() => frame.close());
  };
  const repeating = setInterval(() => {
    if (!last || performance.now() - last.at < repeatAfter) return;
    const timestamp = last.frame.timestamp + Math.round(1000 * (performance.now() - last.at));
    show(new VideoFrame(last.frame, { timestamp }));
  }, repeatAfter / 4);

  socket.onmessage = ({ data }: MessageEvent<ArrayBuffer>) => {
    const header = new DataView(data, 0, headerSize);
    const size = [header.getUint32(8, true), header.getUint32(12, true)] as const;
    const timestamp = Number(header.getBigInt64(16, true));
    if (header.getUint32(0, true) === 0) {
      const [codedWidth, codedHeight] = size;
      const content = new Uint8Array(data, headerSize);
      show(new VideoFrame(content, { format: 'I420', codedWidth, codedHeight, timestamp, colorSpace }));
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
    clearInterval(repeating);
    last?.frame.close();
    close();
  };
};
