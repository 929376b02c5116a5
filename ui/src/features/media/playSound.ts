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

// The program plays the sound, not the browser. So the user can turn it off together with all other sound,
// and their volume and output device apply to it.
export function playSound(server: Server, track: MediaStreamTrack): PlayedSound {
  // A muted audio element plays the track, because the browser only decodes tracks that are being played.
  const listener = new Audio();
  listener.muted = true;
  const listenTo = () => {
    listener.srcObject = new MediaStream([track]);
    void listener.play().catch(() => {});
  };
  listenTo();

  const worker = new Worker(new URL('./soundWorker.ts', import.meta.url), { type: 'module' });
  // The worker sends a message when no more sound arrives, for example because the desktop's sound server was
  // restarted. The audio element then has to play the track again. But if the sound server hangs, playing
  // would block the page. So this function first waits for `enumerateDevices`. That call does not block the
  // page, and only answers when the sound server works again.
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
