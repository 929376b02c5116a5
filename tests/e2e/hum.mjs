import { spawn } from 'node:child_process';

const amplitude = 12_000;
export const humLoudness = amplitude / Math.SQRT2 / 32_768;

// Plays a tone into the virtual microphone, or to the loudspeaker `sink`.
export function hum(test, seconds = 20, sink = 'micwire') {
  const tone = Int16Array.from(
    { length: 48_000 * seconds },
    (_, i) => amplitude * Math.sin((i / 48_000) * 2 * Math.PI * 220),
  );
  const player = spawn('pacat', [`--device=${sink}`, '--rate=48000', '--channels=1', '--format=s16le']);
  player.stdin.on('error', () => {}).end(Buffer.from(tone.buffer));
  test.after(() => player.kill());
}
