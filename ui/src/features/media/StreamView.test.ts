import { expect, test, vi } from 'vitest';
import { saveLastFrame, lastFrames } from './StreamView';

test('the last picture is kept at a reduced size, and a too large one is not kept at all', () => {
  const draw = vi.fn();
  const copy = () => ({
    width: 0,
    height: 0,
    getContext: () => ({ drawImage: draw }),
    toDataURL() {
      return `${this.width} x ${this.height}`;
    },
  });
  vi.stubGlobal('document', { createElement: copy });
  for (const [videoWidth, videoHeight, kept] of [
    [640, 480, '640 x 480'],
    [3840, 2160, '1920 x 1080'],
    [16383, 16383, undefined],
  ] as const) {
    const stream = {} as MediaStream;
    draw.mockClear();
    saveLastFrame(stream, { videoWidth, videoHeight } as HTMLVideoElement);
    expect(lastFrames.get(stream)).toBe(kept);
    expect(draw).toHaveBeenCalledTimes(kept ? 1 : 0);
  }
});
