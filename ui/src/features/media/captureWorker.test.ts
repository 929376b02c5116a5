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
  vi.stubGlobal(
    'VideoFrame',
    class extends Part {
      timestamp: number;
      constructor(_: object, about: { timestamp: number }) {
        super();
        this.timestamp = about.timestamp;
      }
    },
  );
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
  const tell = (data: object | boolean | string) =>
    (onmessage as unknown as (event: object) => void)({ data });
  const preview = { getContext: () => ({ drawImage: () => {} }) };
  tell({ address: '', video: track(), audio: track(), preview });
  const come = (kind: number, timestamp = 0) => {
    const message = new DataView(new ArrayBuffer(32));
    message.setBigInt64(16, BigInt(timestamp), true);
    message.setUint32(0, kind, true);
    for (const side of [8, 12]) message.setUint32(side, 2, true);
    shown.mockClear();
    confirmed.mockClear();
    socket.onmessage({ data: message.buffer });
  };
  return { tell, come };
}

test('pictures are delayed to match the sound once there is sound', async () => {
  const { come } = await begin();
  come(0);
  expect(shown).toHaveBeenCalled();
  come(1);
  come(0);
  expect(shown).not.toHaveBeenCalled();
  vi.advanceTimersByTime(45);
  expect(shown).toHaveBeenCalled();
});

test('while nobody watches only one picture a second is confirmed, and all others when somebody does', async () => {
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

test('a frozen picture stands still and then goes on with the newest one, even if nobody has watched', async () => {
  const { tell, come } = await begin();
  const [before, meanwhile, newest] = [1e9, 2e9, 3e9];
  const seen = () => Math.floor((shown.mock.lastCall![0] as { timestamp: number }).timestamp / 1e9) * 1e9;
  for (const isResting of [false, true]) {
    tell('go on');
    come(0, before);
    tell(isResting);
    tell('hold');
    come(0, meanwhile);
    expect(confirmed).toHaveBeenCalled();
    vi.advanceTimersByTime(3000);
    tell('go on');
    vi.advanceTimersByTime(1200);
    // the picture `meanwhile` arrived during the freeze and may show something private, so viewers still see
    // the picture from before the freeze
    expect(seen()).toBe(before);
    come(0, newest);
    vi.advanceTimersByTime(500);
    expect(seen()).toBe(newest);
  }
});

test('if no picture arrives, the viewers do not go on seeing what was shared before', async () => {
  const { come } = await begin();
  shown.mockClear();
  vi.advanceTimersByTime(1000);
  expect(shown).toHaveBeenCalledOnce(); // black
  come(0);
  expect(shown).toHaveBeenCalledOnce();
});
