export type PtsExtractWorkerMessage =
  | { type: "init-shared"; buffer: SharedArrayBuffer }
  | { type: "init"; readable: ReadableStream; writable: WritableStream }
  /** The frames up to now may have a gap. */
  | { type: "ask-key-frame" };

/** The times of frames are sent only while there is no shared memory. */
export type PtsExtractNotice =
  | { type: "started" }
  | { type: "pts"; pts: number; rtpTimestamp: number | undefined; fps?: number }
  | { type: "no-pts" };
