// What the browser offers to make and to read tracks, and TypeScript does not know.
export interface Generator<T> extends MediaStreamTrack {
  writable: WritableStream<T>;
}

declare global {
  const MediaStreamTrackGenerator: new (options: { kind: 'video' | 'audio' }) => Generator<unknown>;
  const MediaStreamTrackProcessor: new (options: { track: MediaStreamTrack }) => {
    readable: ReadableStream<AudioData>;
  };
}

// Left to itself, WebRTC fills the stream of a screen up to 100 kbit/s: beside one that stands still it would look
// 200 times a second for something to fill it with. And while a game needs the processor it takes pictures away, and
// gives them back late; newer browsers know no wish against that, see overload.ts.
export function openConnection(): RTCPeerConnection {
  const Connection = RTCPeerConnection as new (
    options: RTCConfiguration,
    wishes: object,
  ) => RTCPeerConnection;
  const optional = [{ googScreencastMinBitrate: 0 }, { googCpuOveruseDetection: false }];
  return new Connection({}, { optional });
}
