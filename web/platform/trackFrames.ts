/** The browsers' interfaces to the frames of a track, which the language's library does not know yet. */
interface FrameInterfaces {
  MediaStreamTrackProcessor: new (init: {
    track: MediaStreamTrack;
  }) => { readable: ReadableStream<VideoFrame> };
  /** In workers only. */
  VideoTrackGenerator: new () => { track: MediaStreamTrack; writable: WritableStream<VideoFrame> };
  /** In pages only. */
  MediaStreamTrackGenerator: new (init: {
    kind: "video";
  }) => MediaStreamTrack & { writable: WritableStream<VideoFrame> };
}

export const trackFrames = globalThis as unknown as FrameInterfaces;
