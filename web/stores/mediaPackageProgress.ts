export const MEDIA_PACKAGE_PLAYABLE_SEGMENTS = 5;
export const LARGE_FILE_BYTES = 1024 ** 3;

export interface Progress {
  done: number;
  total: number;
}

/** How far a film has come on its way into its channel. */
export interface ChannelProgress {
  pipelinePhase: "idle" | "converting" | "buffering";
  convertProgress: Progress & { kind: "transcoding" | "preparing-audio" | "transmuxing" };
  /** In segments. */
  pushed: Progress;
}

export const NO_PROGRESS: ChannelProgress = {
  pipelinePhase: "idle",
  convertProgress: { kind: "transcoding", done: 0, total: 0 },
  pushed: { done: 0, total: 0 },
};

const NOTHING: Progress = { done: 0, total: 0 };

/** Of the fallback while the first has no total. Never 100: the channel still has to be closed after the last segment. */
export function ingestProgressPercent(primary = NOTHING, fallback = NOTHING): number {
  const { done, total } = primary.total > 0 ? primary : fallback;
  return total > 0 ? Math.min(99, Math.round((done / total) * 100)) : 0;
}

export const isPlayableWhileIngesting = (ingest = NOTHING, largeFile = NOTHING): boolean =>
  Math.max(ingest.done, largeFile.done) >= MEDIA_PACKAGE_PLAYABLE_SEGMENTS;
