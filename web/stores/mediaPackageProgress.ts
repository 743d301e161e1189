import { atom, sharedStore } from "./sharedStore";

export const MEDIA_PACKAGE_PLAYABLE_SEGMENTS = 5;

export interface Progress {
  done: number;
  total: number;
}

const NO_PROGRESS = { done: 0, total: 0, startMs: 0 };

/** The progress of the one item that is being ingested: in segments, except for a conversion's. */
export const mediaPackageIngestProgressAtom = atom(NO_PROGRESS);
export const mediaPackageLargeFileProgressAtom = atom(NO_PROGRESS);
export const mediaPackageConversionProgressAtom = atom<Progress>(NO_PROGRESS);
export const mediaPackageIngestPhaseAtom = atom<"idle" | "converting" | "buffering">("idle");
export const mediaPackageConversionKindAtom = atom<"transcoding" | "preparing-audio" | "transmuxing">(
  "transcoding",
);

export function resetMediaPackageProgress(): void {
  sharedStore.set(mediaPackageIngestProgressAtom, NO_PROGRESS);
  sharedStore.set(mediaPackageLargeFileProgressAtom, NO_PROGRESS);
  sharedStore.set(mediaPackageConversionProgressAtom, NO_PROGRESS);
  sharedStore.set(mediaPackageIngestPhaseAtom, "idle");
}

/** Never 100: the channel still has to be closed after the last segment. */
export function ingestProgressPercent(primary: Progress, fallback: Progress): number {
  const { done, total } = primary.total > 0 ? primary : fallback;
  return total > 0 ? Math.min(99, Math.round((done / total) * 100)) : 0;
}

export const isPlayableWhileIngesting = (ingest: Progress, largeFile: Progress) =>
  Math.max(ingest.done, largeFile.done) >= MEDIA_PACKAGE_PLAYABLE_SEGMENTS;
