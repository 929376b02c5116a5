// TypeScript has no types for these browser features, which create media tracks and read their content.
export interface Generator<T> extends MediaStreamTrack {
  writable: WritableStream<T>;
}

declare global {
  const MediaStreamTrackGenerator: new (options: { kind: 'video' | 'audio' }) => Generator<unknown>;
  const MediaStreamTrackProcessor: new (options: { track: MediaStreamTrack }) => {
    readable: ReadableStream<AudioData>;
  };
}

// Creates a WebRTC connection with two options for shared screens. The first option saves processor time:
// without it, WebRTC sends at least 100 kbit/s, even while the screen does not change. The second one keeps
// WebRTC from lowering the frame rate while a game uses the processor. Newer browsers ignore the second
// option, see overload.ts.
export function openConnection(): RTCPeerConnection {
  const Connection = RTCPeerConnection as new (
    options: RTCConfiguration,
    wishes: object,
  ) => RTCPeerConnection;
  const optional = [{ googScreencastMinBitrate: 0 }, { googCpuOveruseDetection: false }];
  return new Connection({}, { optional });
}
