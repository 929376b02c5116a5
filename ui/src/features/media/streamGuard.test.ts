import { expect, test, vi } from 'vitest';

test('pictures that could crash the page are not decoded, until others follow', async () => {
  let worker: { onmessage: (event: object) => void };
  class ThisThread {
    onmessage = () => {};
    constructor() {
      worker = this;
    }
    postMessage = (data: object) => (onmessage as unknown as (event: object) => void)({ data });
  }
  vi.stubGlobal('Worker', ThisThread);
  vi.stubGlobal('onmessage', null);
  vi.stubGlobal('postMessage', (data: object) => worker.onmessage({ data }));
  await import('./guardWorker');
  const { StreamGuard, whyRefused } = await import('./streamGuard');

  const usual = '5004009d012a80073804';
  const next = '5104';
  const tooLarge = '1004009d012a403f403f';
  const tenBits = '00000001676e0028a6cb403c0113f2c20000030002';
  const track = { kind: 'video' } as MediaStreamTrack;
  const { readable, writable } = new TransformStream();
  const decoded: string[] = [];
  const decoder = new WritableStream({
    write: ({ data }) => void decoded.push(Buffer.from(data).toString('hex')),
  });
  const streams = { readable, writable: decoder };
  const silent = { readable: new ReadableStream(), writable: new WritableStream() };
  new StreamGuard().follow({
    sender: { createEncodedStreams: () => silent },
    receiver: { track, createEncodedStreams: () => streams },
  } as unknown as RTCRtpTransceiver);
  const network = writable.getWriter();
  const receive = (picture: string) => network.write({ data: Uint8Array.from(Buffer.from(picture, 'hex')) });
  for (const [picture, refusal] of [
    [usual, undefined],
    [tenBits, 'media.watchEnded'],
    [tooLarge, 'media.tooLarge'],
  ] as const) {
    await receive(picture);
    await receive(next);
    await vi.waitFor(() => expect(whyRefused(track)).toBe(refusal));
  }
  await receive(usual);
  await vi.waitFor(() => expect(decoded).toEqual([usual, next, usual]));
});
