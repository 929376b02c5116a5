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
  | boolean // whether it rests, as below
  | 'hold' // the picture stands still from now on
  | 'go on';

export interface CaptureWish {
  height: number; // at most
  fps: number;
  sound: boolean;
}

export interface Size {
  width: number;
  height: number;
}

export interface Capture {
  id: number;
  size: Size; // of the first picture, as far as it is known
  video: MediaStreamTrack;
  audio: MediaStreamTrack | null;
  preview: HTMLCanvasElement; // small, and a second late: a second video would cost a fifth of the whole
  rest: (isResting: boolean) => void; // each "false" shows a picture at once, for there may be a new viewer
  end: () => void;
}

// Those that show a whole screen, and on it whatever this page shows.
const screens = new Set<Worker>();
export const showsScreen = (): boolean => screens.size > 0;
let holds = 0;
const tellScreens = (hint: CaptureHint) => screens.forEach((worker) => worker.postMessage(hint));

// Whole screens stand still for the others until half a second after the function that it gives has been called: what
// was in sight is gone from them by then.
export function holdScreens(): () => void {
  if (holds++ === 0) tellScreens('hold');
  return () => void setTimeout(() => --holds === 0 && tellScreens('go on'), 500);
}

// The pictures of a screen or window, and what other programs play. `resized` hears of each new size.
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
    oneSide: true, // whatever shape it has: a picture made smaller has no sharp letters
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
      worker.terminate(); // with its socket, and that with the capture
      pictures.stop();
      sounds?.stop();
      send('media:native-capture-stop', { id });
    },
  };
}
