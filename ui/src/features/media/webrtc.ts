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

// By default WebRTC pads the stream of a screen to 100 kbit/s: while nothing changes on the screen, it would
// look for padding 200 times a second. The first option prevents that. While a game needs the processor,
// WebRTC also lowers the frame rate, and raises it late. The second option prevents that, but newer browsers
// ignore it, see overload.ts.
export function openConnection(): RTCPeerConnection {
  const Connection = RTCPeerConnection as new (
    options: RTCConfiguration,
    wishes: object,
  ) => RTCPeerConnection;
  const optional = [{ googScreencastMinBitrate: 0 }, { googCpuOveruseDetection: false }];
  return new Connection({}, { optional });
}
