import type { SoundOrder } from './playSound';

let volume = 1;

// Sends the sound of a video to the program, which plays it like people's voices.
onmessage = async ({ data }: MessageEvent<SoundOrder | { volume: number }>) => {
  if ('volume' in data) return void ({ volume } = data);
  const { address, sound } = data;
  const socket = new WebSocket(address);
  socket.onclose = () => close();
  const blocks = sound.getReader();
  let isAlive = true;
  setInterval(() => {
    if (!isAlive) postMessage('silent');
    isAlive = false;
  }, 1000);
  for (;;) {
    const { value: block, done } = await blocks.read();
    if (done) break;
    isAlive = true;
    if (socket.readyState === WebSocket.OPEN) socket.send(pairs(block));
    block.close();
  }
  socket.close();
};

function pairs(block: AudioData): Float32Array {
  const { numberOfFrames: count, numberOfChannels: channels } = block;
  const both = new Float32Array(2 * count);
  const one = new Float32Array(count);
  for (const side of [0, 1]) {
    if (side < channels) block.copyTo(one, { planeIndex: side, format: 'f32-planar' });
    for (let i = 0; i < count; i++) both[2 * i + side] = volume * one[i]!;
  }
  return both;
}
