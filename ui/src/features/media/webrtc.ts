// TypeScript has no types for these browser features, which create media tracks and read their content.
export interface Generator<T> extends MediaStreamTrack {
  writable: WritableStream<T>;
}

// The encoded pictures or sounds of a sender or receiver.
export interface EncodedStreams {
  readable: ReadableStream<RTCEncodedVideoFrame>;
  writable: WritableStream<RTCEncodedVideoFrame>;
}

declare global {
  interface RTCRtpSender {
    createEncodedStreams: () => EncodedStreams;
  }
  interface RTCRtpReceiver {
    createEncodedStreams: () => EncodedStreams;
  }
  const MediaStreamTrackGenerator: new (options: { kind: 'video' | 'audio' }) => Generator<unknown>;
  const MediaStreamTrackProcessor: new (options: { track: MediaStreamTrack }) => {
    readable: ReadableStream<AudioData>;
  };
}

// Creates a WebRTC connection with two options for shared screens. The first option saves processor time:
// without it, WebRTC sends at least 100 kbit/s, even while the screen does not change. The second one keeps
// WebRTC from lowering the frame rate while a game uses the processor. Newer browsers ignore the second
// option, see overload.ts. If `isGuarded` is true, the connection needs a `StreamGuard`: without it, nothing is
// sent or received.
export function openConnection(isGuarded: boolean): RTCPeerConnection {
  const Connection = RTCPeerConnection as new (
    options: RTCConfiguration,
    wishes: object,
  ) => RTCPeerConnection;
  const optional = [{ googScreencastMinBitrate: 0 }, { googCpuOveruseDetection: false }];
  const options = { encodedInsertableStreams: isGuarded } as RTCConfiguration;
  return new Connection(options, { optional });
}
