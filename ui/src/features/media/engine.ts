// What the engine offers to make and to read tracks, and TypeScript does not know.
export interface Generator<T> extends MediaStreamTrack {
  writable: WritableStream<T>;
}

declare global {
  const MediaStreamTrackGenerator: new (options: { kind: 'video' | 'audio' }) => Generator<unknown>;
  const MediaStreamTrackProcessor: new (options: { track: MediaStreamTrack }) => {
    readable: ReadableStream<AudioData>;
  };
}
