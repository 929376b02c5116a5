import { afterEach, beforeEach, expect, test, vi } from 'vitest';

let socket: { onmessage: (event: { data: ArrayBuffer }) => void };
const shown = vi.fn();
const track = () => ({ getWriter: () => ({ write: (part: object) => Promise.resolve(shown(part)) }) });
class Part {
  close = () => {};
}

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal('onmessage', null);
  vi.stubGlobal('postMessage', () => {});
  vi.stubGlobal('VideoFrame', class extends Part {});
  vi.stubGlobal('AudioData', class extends Part {});
  vi.stubGlobal(
    'WebSocket',
    class {
      onmessage = () => {};
      send = () => {};
      constructor() {
        socket = this;
      }
    },
  );
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('a picture waits for the sound once there is some', async () => {
  await import('./captureWorker');
  const preview = { getContext: () => ({ drawImage: () => {} }) };
  const order = { address: '', video: track(), audio: track(), preview };
  (onmessage as unknown as (event: object) => void)({ data: order });
  const come = (kind: number) => {
    const message = new DataView(new ArrayBuffer(32));
    message.setUint32(0, kind, true);
    for (const side of [8, 12]) message.setUint32(side, 2, true);
    shown.mockClear();
    socket.onmessage({ data: message.buffer });
  };
  come(0);
  expect(shown).toHaveBeenCalled();
  come(1);
  come(0);
  expect(shown).not.toHaveBeenCalled();
  vi.advanceTimersByTime(45);
  expect(shown).toHaveBeenCalled();
});
