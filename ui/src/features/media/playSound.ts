import { request } from '../../backend/backend';
import { onServer, type Server } from '../../stores/servers';

export interface SoundOrder {
  address: string;
  sound: ReadableStream<AudioData>;
}

export interface PlayedSound {
  setVolume: (percent: number) => void;
  end: () => void;
}

// The program plays it, so that deafen, volume and device hold for it.
export function playSound(server: Server, track: MediaStreamTrack): PlayedSound {
  // The browser decodes only what somebody listens to.
  const listener = new Audio();
  listener.muted = true;
  const listenTo = () => {
    listener.srcObject = new MediaStream([track]);
    void listener.play().catch(() => {});
  };
  listenTo();

  const worker = new Worker(new URL('./soundWorker.ts', import.meta.url), { type: 'module' });
  // It has come to a halt, as when the sound server was started anew. While one hangs, to listen would hold up this page,
  // and asking for its devices does not.
  let isAsking = false;
  worker.onmessage = async () => {
    if (isAsking) return;
    isAsking = true;
    await navigator.mediaDevices.enumerateDevices().catch(() => {});
    isAsking = false;
    if (listener.srcObject) listenTo();
  };
  request('media:play-video-sound', onServer(server)).then(
    ({ address }) => {
      const sound = new MediaStreamTrackProcessor({ track }).readable;
      worker.postMessage({ address, sound } satisfies SoundOrder, [sound]);
    },
    () => worker.terminate(),
  );
  return {
    setVolume: (percent) => worker.postMessage({ volume: percent / 100 }),
    end() {
      listener.srcObject = null;
      worker.terminate();
    },
  };
}
