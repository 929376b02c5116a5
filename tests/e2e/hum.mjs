import { spawn } from 'node:child_process';

// A tone into the virtual microphone.
export function hum(test, seconds = 20) {
  const tone = Int16Array.from(
    { length: 48_000 * seconds },
    (_, i) => 12_000 * Math.sin((i / 48_000) * 2 * Math.PI * 220),
  );
  const player = spawn('pacat', ['--device=micwire', '--rate=48000', '--channels=1', '--format=s16le']);
  player.stdin.on('error', () => {}).end(Buffer.from(tone.buffer));
  test.after(() => player.kill());
}
