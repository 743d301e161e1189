import type { GrantedFile } from "../../src/shared/desktopApi";
import { activeDamAssetIdAtom, workAtom } from "./activityState";
import { findStoredFilm, type LocalFileRecord, localFileRecordsAtom } from "./localFiles";
import {
  type ChannelProgress,
  ingestProgressPercent,
  isPlayableWhileIngesting,
  LARGE_FILE_BYTES,
  NO_PROGRESS,
  type Progress,
} from "./mediaPackageProgress";
import { presentationAtom } from "./presentation";
import { pipelineOf } from "./selectedSource";
import { atom } from "./sharedStore";
import type { SourceMediaDescriptor } from "./sourceMedia";
import type { UploadedVersion } from "./uploadedVersions";
import { type FileFacts, type Outage, type PageFacts, type Upload, uploadNow } from "./uploadRules";
import { DamType } from "./vocabulary";

/** "processing" means playable. "uploading" is what the service prepares: which of the page's files uploads is derived. */
export type UploadStatus = "queued" | "uploading" | "processing" | "completed" | "failed";

/** A picked `File`, or after a reload a file that the desktop shell reads for the page. */
export interface UploadFile {
  readonly name: string;
  readonly size: number;
  readonly type: string;
  readonly lastModified?: number;
  slice(start: number, end: number): { arrayBuffer(): Promise<ArrayBuffer> };
}

/** Where an upload stood when the page was reloaded. */
export interface ResumeState {
  segments: number[];
  thumbs: number[];
  thumbRes?: { width: number; height: number };
  pdtAnchorEpochMs: number;
  totalChunks: number;
  /** The first segment of the stretch that was being uploaded. */
  anchor: number;
  source: GrantedFile;
}

/** Decided when it begins. */
export interface DrmAtStart {
  useDrm?: boolean;
  /** Whether the workspace had DRM on by default. */
  wasDrmDefault?: boolean;
}

/** A file that is being made presentable. Its id is also its asset id, and that at its cloud provider. */
export interface UploadQueueItem
  extends DrmAtStart,
    Pick<Upload, "pace" | "pressedAt" | "waitsFor" | "takesOver" | "fruitlessRuns" | "isChanged"> {
  id: string;
  source: DamType;
  fileName: string;
  /** Null until the service has told it. */
  s3Key?: string | null;
  /** The asset's id at its cloud provider, whichever that is. */
  frameioAssetId?: string;
  status: UploadStatus;
  /** 0 to 100. */
  progress: number;
  error: string | null;
  addedAt: number;
  /** The poster or sprite image, and the sprite's WebVTT index. */
  thumbnailUrl?: string;
  vttUrl?: string;
  /** Seconds. */
  duration?: number;
  fileSize?: number;
  localFilePath?: string;
  preparedAt?: number;
  file?: UploadFile;
  /** Most browsers refuse to read a file that was changed or moved, and one whose drive is away. */
  isUnreadable?: boolean;
  /** The service's preparation phase. */
  phase?: string;
  /** Where the provider keeps it, to prepare it once more. */
  providerPlace?: { accountId: string | null; folderId?: string; createdAt?: string };
  useMediaPackage?: boolean;
  /** Queued for presenting in real time only; never uploaded. */
  uploadDeferred?: boolean;
  resume?: ResumeState;
  convertMode?: "remux" | "transcode";
  sourceMedia?: SourceMediaDescriptor;
  warning?: string;
}

/** Tells a queued file of this computer from its other cuts. */
export const factsOfUpload = ({ fileName, file, fileSize, localFilePath }: UploadQueueItem): FileFacts => ({
  name: fileName,
  size: file?.size ?? fileSize,
  modifiedAt: file?.lastModified,
  path: localFilePath,
});

/** A row of the file lists: an upload, or a film that the service holds. */
export interface FileUploadEntry
  extends Pick<UploadQueueItem, "id" | "source" | "addedAt" | "preparedAt" | "file" | "fileSize">,
    Pick<UploadQueueItem, "thumbnailUrl" | "vttUrl" | "duration" | "localFilePath" | "useDrm"> {
  name: string;
  /** Absent until the service lists it. */
  s3Key?: string;
  drmProtected?: boolean;
}

export interface SpriteUrls {
  thumbnailUrl?: string;
  vttUrl?: string;
}

/** Files that can be buffered without caching at a time: each takes a channel. */
export const MEDIA_PACKAGE_FILE_LIMIT = 5;

export type MediaPackageStatus = "claiming" | "queued" | "ingesting" | "ready" | "error" | "removing";

export interface MediaPackageItem extends DrmAtStart, Partial<UploadedVersion> {
  /** For a channel that was only found on the service, the channel's id. */
  id: string;
  fileId?: string;
  name: string;
  status: MediaPackageStatus;
  file?: File;
  priorStatus?: MediaPackageStatus;
  channelId?: string;
  /** Seconds, of the source file and of what was pushed to the channel. */
  duration?: number;
  hlsDuration?: number;
  /** Ends the claim and the ingest. */
  abortController?: AbortController;
  originSegmentSeconds?: number;
  directPlaybackUrl?: string;
  cloudfrontPlaybackUrl?: string;
  thumbnailUrl?: string;
  thumbCount?: number;
  /** When the first segment was pushed, in milliseconds since the epoch. */
  ingestStart?: number;
  /** Pushes wait for the protected egress. */
  drmWarming?: boolean;
  masterPushed?: boolean;
  progress?: ChannelProgress;
  /** Nothing has been heard of its run for a while. The others don't wait for it. */
  isSilent?: boolean;
  warning?: string;
  /** When its row was pressed, or it was picked during a presentation. Forgotten when this page goes live in real time. */
  pressedAt?: number;
  /** What the packager has dropped of the film's end, in seconds. */
  missingEndSec?: number;
  error?: string;
  /** It has failed because its file was changed after it was picked. */
  isChanged?: boolean;
  isUnreadable?: boolean;
}

/** A film for a channel, as the rules for uploads see it. */
export const channelUpload = ({ id, channelId = id, progress, pressedAt }: MediaPackageItem): Upload => ({
  id: channelId,
  status: isPlayableWhileIngesting(progress?.pushed) ? "processing" : "queued",
  progress: ingestProgressPercent(progress?.pushed),
  pressedAt,
});

/** A local file stays at the service this long after its upload is complete. */
export const LOCAL_FILE_TTL_MS = 86_400_000;

export const uploadQueueAtom = atom<UploadQueueItem[]>([]);
/** Ends the running upload; registered by whoever runs it. */
export const uploadAbortCallbackAtom = atom<{ callback: (() => void) | null }>({ callback: null });
/** The ids of those that a reload of the desktop app resumes. */
export const resumableUploadsAtom = atom<ReadonlySet<string>>(new Set<string>());
export const mediaPackageQueueAtom = atom<MediaPackageItem[]>([]);

const entryOfStored = (film: LocalFileRecord): FileUploadEntry => ({
  id: film.s3Key,
  s3Key: film.s3Key,
  name: film.name,
  source: DamType.LOCAL,
  addedAt: film.uploadedAt,
  preparedAt: film.uploadedAt,
  fileSize: film.size ?? undefined,
  duration: film.duration ?? undefined,
  thumbnailUrl: film.thumbnailUrl ?? undefined,
  vttUrl: film.vttUrl ?? undefined,
  localFilePath: film.localFilePath ?? undefined,
  drmProtected: film.drmProtected,
});
/** What is in the queue, and what the service holds besides. */
export const uploadHistoryAtom = atom((get): FileUploadEntry[] => {
  const uploads = get(uploadQueueAtom).map((item) => ({
    ...item,
    name: item.fileName,
    s3Key: findStoredFilm(get, item.id)?.s3Key,
  }));
  const others = get(localFileRecordsAtom).filter(
    ({ isPrepared, s3Key }) => isPrepared && !uploads.some((one) => one.s3Key === s3Key),
  );
  return [...uploads, ...others.map(entryOfStored)];
});

/** What a cloud file's copy, in storage or in a channel, is about to be replaced with: viewers can't load it yet. */
export const findReplacement = (
  queue: readonly UploadQueueItem[],
  providerId: string,
  isInChannel: boolean,
): UploadQueueItem | undefined =>
  queue.find(
    ({ id, status, useMediaPackage = false }) =>
      id === providerId && status === "uploading" && useMediaPackage === isInChannel,
  );

/** By item id or channel id. */
export const spriteUrlsAtom = atom<ReadonlyMap<string, SpriteUrls>>(new Map());

/**
 * Has the service forget all unfinished uploads and removed films, once `after` has settled; registered by the queue. What
 * the service doesn't hear of is sent at the next start.
 */
export const abandonUploadsAtom = atom<{ run: ((after?: Promise<unknown>) => Promise<unknown>) | null }>({
  run: null,
});

const itemsWith = (...statuses: UploadStatus[]) =>
  atom((get) => get(uploadQueueAtom).filter(({ status }) => statuses.includes(status)));

/** This page's uploads. */
export const uploadsAtom = atom((get) =>
  get(uploadQueueAtom).filter(
    ({ source, file, uploadDeferred }) => source === DamType.LOCAL && file && !uploadDeferred,
  ),
);
/** This page sends a capture or a film in real time, over the same line. */
export const isSendingAtom = atom((get) => {
  const presentation = get(presentationAtom);
  if (presentation.phase === "idle") return false;
  // A switch passes through a moment without a pipeline.
  const next = get(workAtom).at(-1)?.source;
  const pipeline = presentation.pipeline ?? (next && pipelineOf(next));
  return pipeline !== undefined && pipeline !== "buffered" && pipeline !== "scene";
});
/** The upload whose turn it is. */
export const currentUploadAtom = atom(
  (get) =>
    uploadNow(get(uploadsAtom), { onAir: get(activeDamAssetIdAtom), isSending: get(isSendingAtom) }) ?? null,
);
/** A run can't be taken up again, so it waits while another film goes first. By then it can keep 1 GiB. */
const MAX_CHANNEL_RUNS = 2;
/**
 * The one that is nearest to its end makes room for a pressed one, also beside a live picture. That shares its bandwidth
 * with one that nobody has pressed only if there is no other.
 */
function uploadToEnd(uploads: readonly Upload[], { onAir, isSending }: PageFacts): Upload | undefined {
  const pressed = uploads.filter(({ pressedAt }) => pressedAt !== undefined);
  const candidates = isSending && pressed.length > 0 ? pressed : uploads;
  const byProgress = candidates.toSorted((a, b) => b.progress - a.progress);
  return uploadNow(
    byProgress.map((one) => ({ ...one, pressedAt: undefined })),
    { onAir, isSending: false },
  );
}
/** The item whose film goes into its channel now. */
export const currentChannelAtom = atom((get) => {
  const items = get(mediaPackageQueueAtom).filter(({ isSilent }) => !isSilent);
  const isFull = items.filter(({ status }) => status === "ingesting").length >= MAX_CHANNEL_RUNS;
  const candidates = items.filter(({ status }) => status === "ingesting" || (status === "queued" && !isFull));
  const uploads = candidates.map(channelUpload);
  const page = { onAir: get(activeDamAssetIdAtom), isSending: get(isSendingAtom) };
  const isRoomWanted = isFull && items.some(({ status, pressedAt }) => status === "queued" && pressedAt);
  const current = isRoomWanted ? uploadToEnd(uploads, page) : uploadNow(uploads, page);
  return candidates.find(({ channelId, id }) => (channelId ?? id) === current?.id)?.id ?? null;
});

const currentChannelItemAtom = atom((get) =>
  get(mediaPackageQueueAtom).find(({ id }) => id === get(currentChannelAtom)),
);
/** In segments; `startMs` is when the first one was pushed, or 0. */
const pushedAtom = (isLarge: boolean) =>
  atom((get) => {
    const { file, progress = NO_PROGRESS, ingestStart: startMs = 0 } = get(currentChannelItemAtom) ?? {};
    const isMeant = (file?.size ?? 0) > LARGE_FILE_BYTES === isLarge;
    return isMeant ? { ...progress.pushed, startMs } : { done: 0, total: 0, startMs: 0 };
  });
/** How far the film has come that goes into its channel now: one of these two, by its size. */
export const mediaPackageIngestProgressAtom = pushedAtom(false);
export const mediaPackageLargeFileProgressAtom = pushedAtom(true);
const currentChannelProgressAtom = atom((get) => get(currentChannelItemAtom)?.progress ?? NO_PROGRESS);
/** @public */
export const mediaPackageIngestPhaseAtom = atom((get) => get(currentChannelProgressAtom).pipelinePhase);
/** @public */
export const mediaPackageConversionProgressAtom = atom(
  (get): Progress => get(currentChannelProgressAtom).convertProgress,
);
/** @public */
export const mediaPackageConversionKindAtom = atom(
  (get) => get(currentChannelProgressAtom).convertProgress.kind,
);

/** Why the current upload rests. */
export const uploadOutageAtom = atom<Outage | null>(null);
/** The page's own upload counts from its start, before enough is stored to play it. */
export const activeUploadsAtom = atom((get) => {
  const current = get(currentUploadAtom);
  return get(uploadQueueAtom).filter(
    (item) => item.status === "uploading" || item.status === "processing" || item === current,
  );
});
export const queuedUploadsAtom = itemsWith("queued");
export const completedUploadsAtom = itemsWith("completed");
export const hasActiveUploadAtom = atom((get) => get(currentUploadAtom) !== null);
export const pendingUploadCountAtom = atom(
  (get) => new Set([...get(activeUploadsAtom), ...get(queuedUploadsAtom)]).size,
);

/** Replaces the item with the same id or appends it. */
export const upsertUploadItemAtom = atom(null, (get, set, item: UploadQueueItem) => {
  const queue = get(uploadQueueAtom);
  const isKnown = queue.some(({ id }) => id === item.id);
  set(uploadQueueAtom, isKnown ? queue.map((one) => (one.id === item.id ? item : one)) : [...queue, item]);
});
