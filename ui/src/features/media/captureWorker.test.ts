import { afterEach, beforeEach, expect, test, vi } from 'vitest';

let socket: { onmessage: (event: { data: ArrayBuffer }) => void };
const shown = vi.fn();
const confirmed = vi.fn();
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
      send = confirmed;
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

async function begin() {
  vi.resetModules();
  await import('./captureWorker');
  const tell = (data: object | boolean) => (onmessage as unknown as (event: object) => void)({ data });
  const preview = { getContext: () => ({ drawImage: () => {} }) };
  tell({ address: '', video: track(), audio: track(), preview });
  const come = (kind: number) => {
    const message = new DataView(new ArrayBuffer(32));
    message.setUint32(0, kind, true);
    for (const side of [8, 12]) message.setUint32(side, 2, true);
    shown.mockClear();
    confirmed.mockClear();
    socket.onmessage({ data: message.buffer });
  };
  return { tell, come };
}

test('a picture waits for the sound once there is some', async () => {
  const { come } = await begin();
  come(0);
  expect(shown).toHaveBeenCalled();
  come(1);
  come(0);
  expect(shown).not.toHaveBeenCalled();
  vi.advanceTimersByTime(45);
  expect(shown).toHaveBeenCalled();
});

test('while nobody watches the program is asked for a picture a second, and for the rest at once after that', async () => {
  const { tell, come } = await begin();
  come(0);
  expect(confirmed).toHaveBeenCalledTimes(1);
  tell(true);
  for (let i = 0; i < 3; i++) come(0);
  expect(confirmed).not.toHaveBeenCalled();
  for (const pause of [900, 100]) {
    vi.advanceTimersByTime(pause);
    tell(true);
  }
  expect(confirmed).toHaveBeenCalledTimes(1);
  shown.mockClear();
  tell(false);
  expect(confirmed).toHaveBeenCalledTimes(3);
  expect(shown).toHaveBeenCalled();
});
