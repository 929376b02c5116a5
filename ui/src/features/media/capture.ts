import { request, send } from '../../backend/backend';
import { onServer, type Server } from '../../stores/servers';
import type { Source } from './channels';

export interface CaptureOrder {
  address: string;
  video: WritableStream<VideoFrame>;
  audio?: WritableStream<AudioData>;
  preview: OffscreenCanvas;
}

export type CaptureHint =
  | boolean // true = nobody is watching the share, so the worker that captures it sends fewer pictures
  | 'hold' // the picture stands still from now on
  | 'go on';

export interface CaptureWish {
  height: number; // limit for the height of the picture, in pixels
  fps: number;
  sound: boolean;
}

export interface Size {
  width: number;
  height: number;
}

export interface Capture {
  id: number;
  size: Size; // the expected size of the first picture
  video: MediaStreamTrack;
  audio: MediaStreamTrack | null;
  // A small preview of the shared picture, up to a second behind. It is a canvas, because a second `<video>`
  // would take a fifth of the whole processor time.
  preview: HTMLCanvasElement;
  // Call this with true when nobody is watching the share: it then sends fewer pictures. Each call with false
  // sends a picture at once, because there may be a new viewer.
  rest: (isResting: boolean) => void;
  end: () => void;
}

// The workers that capture a whole screen, and not just one window. On a whole screen, the viewers also see
// this program's windows, so `holdScreens` can freeze these pictures.
const screens = new Set<Worker>();
export const showsScreen = (): boolean => screens.size > 0;
let holds = 0;
const tellScreens = (hint: CaptureHint) => screens.forEach((worker) => worker.postMessage(hint));

// Freezes the pictures of all shared screens, to hide something in this window from the viewers. The returned
// function ends this, half a second later: by then the content has disappeared from the screen.
export function holdScreens(): () => void {
  if (holds++ === 0) tellScreens('hold');
  return () => void setTimeout(() => --holds === 0 && tellScreens('go on'), 500);
}

// Captures a screen or window, and the sound of other programs. `resized` is called with each new size.
export async function startCapture(
  server: Server,
  source: Source,
  { height, fps, sound }: CaptureWish,
  resized: (size: Size) => void,
): Promise<Capture> {
  const { id, address, audio, ...size } = await request('media:native-capture-start', {
    ...onServer(server),
    sourceId: source.id,
    maxWidth: Math.round((height * 16) / 9),
    maxHeight: height,
    // Only the width or the height of the picture has to be within its limit, not both. Otherwise wide
    // screens would be scaled down so much that their text is blurred.
    oneSide: true,
    fps,
    audio: sound,
  });
  const pictures = new MediaStreamTrackGenerator({ kind: 'video' });
  const sounds = audio ? new MediaStreamTrackGenerator({ kind: 'audio' }) : null;
  const worker = new Worker(new URL('./captureWorker.ts', import.meta.url), { type: 'module' });
  const preview = document.createElement('canvas');
  const order = {
    address,
    video: pictures.writable,
    audio: sounds?.writable,
    preview: preview.transferControlToOffscreen(),
  } as CaptureOrder;
  worker.onmessage = ({ data }: MessageEvent<Size>) => resized(data);
  worker.postMessage(order, [order.video, order.preview, ...(order.audio ? [order.audio] : [])]);
  if (source.kind === 'screen') {
    screens.add(worker);
    if (holds > 0) worker.postMessage('hold' satisfies CaptureHint);
  }
  return {
    id,
    size,
    video: pictures,
    audio: sounds,
    preview,
    rest: (isResting) => worker.postMessage(isResting satisfies CaptureHint),
    end() {
      screens.delete(worker);
      worker.terminate(); // this closes the worker's socket, which ends the capture
      pictures.stop();
      sounds?.stop();
      send('media:native-capture-stop', { id });
    },
  };
}
