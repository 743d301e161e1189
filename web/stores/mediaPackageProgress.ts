export const MEDIA_PACKAGE_PLAYABLE_SEGMENTS = 5;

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

/** Never 100: the channel still has to be closed after the last segment. */
export function ingestProgressPercent({ pushed: { done, total } } = NO_PROGRESS): number {
  return total > 0 ? Math.min(99, Math.round((done / total) * 100)) : 0;
}

export const isPlayableWhileIngesting = ({ pushed } = NO_PROGRESS): boolean =>
  pushed.done >= MEDIA_PACKAGE_PLAYABLE_SEGMENTS;
