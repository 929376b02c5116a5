// Features of the browser for creating and reading tracks that TypeScript does not know.
export interface Generator<T> extends MediaStreamTrack {
  writable: WritableStream<T>;
}

declare global {
  const MediaStreamTrackGenerator: new (options: { kind: 'video' | 'audio' }) => Generator<unknown>;
  const MediaStreamTrackProcessor: new (options: { track: MediaStreamTrack }) => {
    readable: ReadableStream<AudioData>;
  };
}

// Creates a WebRTC connection with two options for shared screens. By default, WebRTC fills up the stream to
// 100 kbit/s, which costs processor time while the screen does not change. The first option turns that off.
// The second one keeps WebRTC from lowering the frame rate while a game uses the processor. Newer browsers
// ignore it, see overload.ts.
export function openConnection(): RTCPeerConnection {
  const Connection = RTCPeerConnection as new (
    options: RTCConfiguration,
    wishes: object,
  ) => RTCPeerConnection;
  const optional = [{ googScreencastMinBitrate: 0 }, { googCpuOveruseDetection: false }];
  return new Connection({}, { optional });
}
