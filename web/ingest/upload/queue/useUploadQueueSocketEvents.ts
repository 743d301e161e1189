import { useEffect } from "react";
import type * as z from "zod/mini";
import { rememberPlaybackMode, rememberStorageOwners } from "../../../analytics/damPublishProps";
import { MixpanelEvent } from "../../../analytics/events";
import { mixpanelService } from "../../../analytics/service";
import { damApi } from "../../../api/damApi";
import { isSameStorageKey } from "../../../lib/fileNames";
import { retryPress } from "../../../lib/retry";
import { fileEvents } from "../../../realtime/events/files";
import { hear } from "../../../realtime/hear";
import { isStorageProvider } from "../../../stores/cloudProviders";
import type { SelectedSource } from "../../../stores/selectedSource";
import { sharedStore } from "../../../stores/sharedStore";
import { type UploadQueueItem, uploadQueueAtom } from "../../../stores/uploadQueueState";
import { DamType, SourceType } from "../../../stores/vocabulary";
import { explainWithdrawal, offerSource, refineSource } from "../../../streaming/sources";
import { toast } from "../../../ui/toast";
import { preparationErrorText, uploadQueue } from "./uploadQueue";
import { isStoredFile, withdrawFile } from "./withdrawFile";

/** Progress is passed on in steps of this many percent, as each one re-renders the file lists. */
const PROGRESS_STEP = 5;

type Payload<Name extends keyof typeof fileEvents.toPage> = z.output<(typeof fileEvents.toPage)[Name]>;

export function useUploadQueueSocketEvents(isEnabled: boolean): void {
  useEffect(() => (isEnabled ? followUploadEvents() : undefined), [isEnabled]);
}

/** Keeps the queue in step with what the service prepares and removes. Returns the unsubscribe function. */
export function followUploadEvents(): () => void {
  const lastProgress = new Map<string, { progress: number; phase?: string }>();

  return hear(fileEvents, {
    "dam-transcode-progress": ({ assetId, percentage, phase }) => {
      const next = { progress: Math.round(percentage), phase: phase ?? undefined };
      const last = lastProgress.get(assetId);
      const isSmallStep = last && next.progress < Math.min(100, last.progress + PROGRESS_STEP);
      if (isSmallStep && next.phase === last.phase) return;
      lastProgress.set(assetId, next);
      uploadQueue.updateItemByAssetId(assetId, next);
      // How far its own upload is, the page knows better.
      const item = findItem(assetId);
      if (item?.source === DamType.LOCAL) uploadQueue.updateItem(item.id, { phase: next.phase });
    },
    "dam-playback-ready": ({ assetId, duration, drmProtected }) =>
      uploadQueue.updateItemByAssetId(assetId, {
        status: "processing",
        duration: duration ?? undefined,
        ...drmFlag(drmProtected),
      }),
    "dam-prepare-complete": (event) => {
      lastProgress.delete(event.assetId);
      if (isCloudFile(event.damType)) trackPrepared(event.assetId);
      else onPrepareComplete(event);
    },
    "dam-prepare-error": ({ assetId, damType, error }) => {
      lastProgress.delete(assetId);
      mixpanelService.track(MixpanelEvent.DesktopFileUploadPrepareFileFailure, { assetId, error });
      if (isCloudFile(damType)) return;
      console.error("[UploadQueueProcessor] Transcode error:", error);
      toast.error("Processing failed", preparationErrorText(assetId, error), { group: "dam-prepare-error" });
      uploadQueue.removeFromQueueByS3Key(assetId);
    },
    "dam-sprites-ready": onSpritesReady,
    "dam-file-removed": ({ assetId, damType }) => {
      lastProgress.delete(assetId);
      if (!isCloudFile(damType)) uploadQueue.removeFromQueueByS3Key(assetId);
      settleReset("remove", withdrawRemoved(assetId, damType));
    },
  });
}

/** A provider's files have a handler of their own, which knows where their copies lie. */
const isCloudFile = (damType: string | null | undefined) => Boolean(damType) && damType !== DamType.LOCAL;

const trackPrepared = (assetId: string) =>
  mixpanelService.track(MixpanelEvent.DesktopFileUploadPrepareFileComplete, { assetId });

const drmFlag = (drmProtected: unknown) =>
  typeof drmProtected === "boolean" ? { useDrm: drmProtected } : {};

const findItem = (assetId: string) =>
  sharedStore.get(uploadQueueAtom).find(({ id }) => isSameStorageKey(id, assetId));

function settleReset(occasion: string, reset: Promise<void>): void {
  reset.catch((error) =>
    console.error(`[UploadQueueProcessor] Failed to reset streaming on ${occasion}:`, error),
  );
}

/** The event names no copy: what viewers see goes on when a copy for the other mode is removed, or its preparation. */
async function withdrawRemoved(assetId: string, damType: string | null | undefined): Promise<void> {
  if (isStorageProvider(damType)) {
    const files = await retryPress(() => damApi.getPreparedFiles(damType, "s3"));
    if (files.some((file) => file.assetId === assetId)) return;
  }
  explainWithdrawal(isStoredFile(assetId));
  await withdrawFile(assetId);
}

function onSpritesReady({ assetId, spriteUrl: thumbnailUrl, vttUrl }: Payload<"dam-sprites-ready">): void {
  uploadQueue.updateItemByAssetId(assetId, { thumbnailUrl, vttUrl });
  if (thumbnailUrl || vttUrl) uploadQueue.setSpriteUrls(assetId, { thumbnailUrl, vttUrl });
  const isBare = ({ damFile, thumbnailUrl }: SelectedSource) => damFile?.assetId === assetId && !thumbnailUrl;
  refineSource(isBare, { thumbnailUrl, vttUrl });
}

function onPrepareComplete(event: Payload<"dam-prepare-complete">): void {
  const { assetId, damType } = event;
  if (damType === DamType.LOCAL) {
    rememberStorageOwners([{ s3Key: assetId, isCustomerBucket: event.isCustomerBucket }]);
    rememberPlaybackMode(assetId, event.mode);
  }
  const item = findItem(assetId);
  // The page's own upload decides when it is complete.
  if (item?.source === DamType.LOCAL && item.file && item.status !== "completed") return;

  uploadQueue.updateItemByAssetId(assetId, {
    s3Key: assetId,
    status: "completed",
    progress: 100,
    preparedAt: Date.now(),
    ...drmFlag(event.drmProtected),
  });
  if (item && item.status !== "completed" && item.status !== "processing")
    uploadQueue.removeFromQueue(item.id);
  trackPrepared(assetId);

  if (damType === DamType.LOCAL && item) {
    selectLocalFile(assetId, item).catch((error) =>
      console.error("[UploadQueueProcessor] Failed to resolve local file for auto-select:", error),
    );
  }
}

/** Selects a local file of this page's queue that the service has finished. */
async function selectLocalFile(assetId: string, { thumbnailUrl, vttUrl }: UploadQueueItem): Promise<void> {
  const file = (await damApi.getLocalFiles()).find(
    ({ isPrepared, s3Key, name }) =>
      isPrepared && [s3Key, name].some((key) => isSameStorageKey(key, assetId)),
  );
  if (!file) return;
  const { s3Key, name } = file;
  const damFile = { assetId: s3Key, name, damType: DamType.LOCAL };
  offerSource({ type: SourceType.DAM, damFile, thumbnailUrl, vttUrl });
}
