import type { ChunkPlanEntry } from "../../../media/chunks/planChunks";
import { atom } from "../../../stores/sharedStore";
import { INIT_NAME, segmentObjectName } from "../transport/objectNames";

/** A file is playable once this many segments exist. */
export const PLAYABLE_SEGMENTS = 3;

export const SegmentState = {
  Pending: "pending",
  Processing: "processing",
  /** Encoded and held in memory. */
  Local: "local",
  Uploading: "uploading",
  Uploaded: "uploaded",
  Skipped: "skipped",
  Failed: "failed",
} as const;
export type SegmentState = (typeof SegmentState)[keyof typeof SegmentState];

export const SegmentPriority = { High: 0, Low: 2 } as const;
export type SegmentPriority = (typeof SegmentPriority)[keyof typeof SegmentPriority];

export interface SessionSegment {
  index: number;
  startTime: number;
  duration: number;
  state: SegmentState;
  priority: SegmentPriority;
  localBlob?: Blob;
  localBlobUrl?: string;
  s3Url?: string;
  error?: string;
}

/** One upload as players and the console see it. Times are seconds. */
export interface ProgressiveUploadSession {
  /** Equals the asset id. */
  sessionId: string;
  assetId: string;
  fileName: string;
  totalDuration: number;
  totalSegments: number;
  segments: SessionSegment[];
  /** Uploaded segments have their init segment split off; this is where it is read. */
  initUrl?: string;
  currentTime: number;
  playbackStarted: boolean;
  createdAt: number;
}

/** How a file is cut. Times are seconds; the offsets are relative to the start of the media data's payload. */
export interface SegmentPlan {
  chunks: readonly PlannedSegment[];
  /** The longest segment, in whole seconds. */
  targetDuration: number;
  totalDuration: number;
  totalChunks: number;
}

interface PlannedSegment extends Pick<SessionSegment, "index" | "startTime" | "duration"> {
  endTime: number;
  startSample: number;
  endSample: number;
  startOffset: number;
  endOffset: number;
  isKeyframeAligned: boolean;
}

export type SegmentUpdate = Pick<SessionSegment, "state" | "localBlob" | "s3Url" | "error">;

export const segmentPlanOf = (plan: readonly ChunkPlanEntry[], totalDuration: number): SegmentPlan => ({
  chunks: plan.map((chunk) => ({
    index: chunk.index,
    startTime: chunk.startTime,
    endTime: chunk.startTime + chunk.duration,
    duration: chunk.duration,
    startSample: chunk.sampleStart,
    endSample: chunk.sampleEnd,
    startOffset: chunk.mdatByteStart,
    endOffset: chunk.mdatByteEnd,
    isKeyframeAligned: true,
  })),
  targetDuration: Math.ceil(plan.reduce((longest, { duration }) => Math.max(longest, duration), 0)),
  totalDuration,
  totalChunks: plan.length,
});

export const isSegmentReady = ({ state }: SessionSegment) =>
  state === SegmentState.Local || state === SegmentState.Uploading || state === SegmentState.Uploaded;

export const progressiveSessionsAtom = atom<ReadonlyMap<string, ProgressiveUploadSession>>(new Map());
export const currentProgressiveSessionIdAtom = atom<string | null>(null);
export const currentProgressiveSessionAtom = atom(
  (get) => get(progressiveSessionsAtom).get(get(currentProgressiveSessionIdAtom) ?? "") ?? null,
);

const patchProgressiveSessionAtom = atom(
  null,
  (get, set, sessionId: string, patch: Partial<ProgressiveUploadSession>) => {
    const sessions = get(progressiveSessionsAtom);
    const session = sessions.get(sessionId);
    if (session) set(progressiveSessionsAtom, new Map(sessions).set(sessionId, { ...session, ...patch }));
  },
);

export const markProgressivePlaybackStartedAtom = atom(null, (_get, set, sessionId: string) =>
  set(patchProgressiveSessionAtom, sessionId, { playbackStarted: true }),
);

export const removeProgressiveSessionAtom = atom(null, (get, set, sessionId: string) => {
  const sessions = new Map(get(progressiveSessionsAtom));
  for (const { localBlobUrl } of sessions.get(sessionId)?.segments ?? []) {
    if (localBlobUrl) URL.revokeObjectURL(localBlobUrl);
  }
  sessions.delete(sessionId);
  set(progressiveSessionsAtom, sessions);
  if (get(currentProgressiveSessionIdAtom) === sessionId) set(currentProgressiveSessionIdAtom, null);
});

/** Makes the new session the current one. It replaces that of an earlier run for the same asset. */
export const createProgressiveSessionAtom = atom(
  null,
  (
    get,
    set,
    { assetId, fileName, segmentPlan }: { assetId: string; fileName: string; segmentPlan: SegmentPlan },
  ) => {
    const session: ProgressiveUploadSession = {
      sessionId: assetId,
      assetId,
      fileName,
      totalDuration: segmentPlan.totalDuration,
      totalSegments: segmentPlan.totalChunks,
      segments: segmentPlan.chunks.map(({ index, startTime, duration }) => ({
        index,
        startTime,
        duration,
        state: SegmentState.Pending,
        priority: index < PLAYABLE_SEGMENTS ? SegmentPriority.High : SegmentPriority.Low,
      })),
      currentTime: 0,
      playbackStarted: false,
      createdAt: Date.now(),
    };
    set(removeProgressiveSessionAtom, assetId);
    set(progressiveSessionsAtom, new Map(get(progressiveSessionsAtom)).set(assetId, session));
    set(currentProgressiveSessionIdAtom, assetId);
    return session;
  },
);

/** A segment keeps its blob only until it is stored or given up, so that the session never grows with the file. */
function nextSegment(former: SessionSegment, update: SegmentUpdate): SessionSegment {
  const segment = { ...former, error: undefined, ...update };
  const dropsBlob = update.state === SegmentState.Uploaded || update.state === SegmentState.Pending;
  if (former.localBlobUrl && (dropsBlob || update.localBlob)) URL.revokeObjectURL(former.localBlobUrl);
  if (dropsBlob) segment.localBlob = segment.localBlobUrl = undefined;
  else if (update.localBlob) segment.localBlobUrl = URL.createObjectURL(update.localBlob);
  return segment;
}

export const updateSegmentStateAtom = atom(
  null,
  (
    get,
    set,
    { sessionId, segmentIndex, ...update }: SegmentUpdate & { sessionId: string; segmentIndex: number },
  ) => {
    const segments = get(progressiveSessionsAtom).get(sessionId)?.segments;
    const former = segments?.[segmentIndex];
    if (!segments || !former) return;
    set(patchProgressiveSessionAtom, sessionId, {
      segments: segments.with(segmentIndex, nextSegment(former, update)),
    });
  },
);

/** What a run finds stored. */
export const adoptStoredSegmentsAtom = atom(
  null,
  (get, set, sessionId: string, initUrl: string, stored: readonly number[]) => {
    const held = new Set(stored);
    const segments = get(progressiveSessionsAtom).get(sessionId)?.segments ?? [];
    set(patchProgressiveSessionAtom, sessionId, {
      initUrl,
      segments: segments.map((segment) =>
        held.has(segment.index) ? nextSegment(segment, storedAt(initUrl, segment.index)) : segment,
      ),
    });
  },
);

/** Where a segment is read. It lies beside the init segment. */
const segmentFileUrl = (initUrl: string, index: number) =>
  initUrl.replace(INIT_NAME, segmentObjectName(index));

export const storedAt = (initUrl: string, index: number): SegmentUpdate => ({
  state: SegmentState.Uploaded,
  s3Url: segmentFileUrl(initUrl, index),
});

/** At the end of a run. What is encoded but not stored will be encoded anew, and must not stay in memory until then. */
export const resetSegmentsAtom = atom(null, (get, set, sessionId: string) => {
  const segments = get(progressiveSessionsAtom).get(sessionId)?.segments ?? [];
  set(patchProgressiveSessionAtom, sessionId, {
    segments: segments.map((segment) =>
      segment.state === SegmentState.Uploaded || segment.state === SegmentState.Pending
        ? segment
        : nextSegment(segment, { state: SegmentState.Pending }),
    ),
  });
});
