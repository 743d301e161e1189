export type PtsExtractRequest =
  | { type: "init-shared"; buffer: SharedArrayBuffer }
  | { type: "init"; readable: ReadableStream; writable: WritableStream };

/** Sent only while there is no shared memory. */
export type PtsExtractNotice =
  { type: "pts"; pts: number; rtpTimestamp: number | undefined; fps?: number } | { type: "no-pts" };
