// Lists import this file, so the runner and FFmpeg are reached only through `import()`.
import { apiErrorMessage } from "../../../api/errors";
import {
  type ChannelClaim,
  type MediaPackageChannel,
  MediaPackageError,
  mediaPackageApi,
} from "../../../api/mediaPackageApi";
import { delay } from "../../../lib/delay";
import { retryPress } from "../../../lib/retry";
import { noteAudioTracks } from "../../../media/audioTracks";
import { probeMp4Duration } from "../../../media/container/describeSourceMedia";
import { extractPoster } from "../../../media/thumbnails/poster";
import { getDesktopBridge } from "../../../platform/getDesktopBridge";
import { drmAtStartAtom } from "../../../policy/securityState";
import { isFileOnAirAtom } from "../../../stores/presentation";
import { sharedStore } from "../../../stores/sharedStore";
import { provideSignOutCleaner } from "../../../stores/signOutCleaners";
import { noteUploadedVersion, uploadedVersionOfAtom } from "../../../stores/uploadedVersions";
import {
  isSendingAtom,
  MEDIA_PACKAGE_FILE_LIMIT,
  type MediaPackageItem,
  type MediaPackageStatus,
  mediaPackageQueueAtom,
  spriteUrlsAtom,
  type UploadFile,
} from "../../../stores/uploadQueueState";
import { DamType } from "../../../stores/vocabulary";
import { currentOrganizationIdAtom } from "../../../stores/workspaceState";
import { deselectSource, explainWithdrawal, offerSource, type SourceTest } from "../../../streaming/sources";
import { toast } from "../../../ui/toast";
import { untilOwnPresentationKnown } from "../../ownPresentation";
import {
  adjustMediaPackageChannelCount,
  countUsedMediaPackageSlots,
  findMediaPackageItem,
  getMediaPackageQueue,
  mediaPackageChannelCountAtom,
  mediaPackageCountChanges,
  mediaPackageReleasingIds,
  mediaPackageSyncingAtom,
  releaseChannel,
  releaseItemChannel,
  updateMediaPackageItem,
  updateMediaPackageQueue,
} from "./mediaPackageState";
import { findOrphanedClaims, noteAbandoned, noteClaim, wasAbandoned } from "./pageClaims";

export const MEDIA_PACKAGE_LIMIT_TEXT = `You've reached the ${MEDIA_PACKAGE_FILE_LIMIT}-file MediaPackage limit. Remove a file to add another.`;
const INTERRUPTED_TEXT = "Buffering was interrupted. Remove the file and add it again.";
const MEDIA_PACKAGE_RETRY_DELAY_MS = 1500;
const UNFINISHED: readonly MediaPackageStatus[] = ["claiming", "queued", "ingesting"];

type PickedItem = MediaPackageItem & { file: File; abortController: AbortController };

let isSynced = false;

/**
 * Claims a channel for each file that fits, for `next` first, and buffers each from then on. Resolves once all are claimed. The
 * first that has one is selected when nothing else is.
 */
export async function addMediaPackageFiles(files: readonly File[], next?: UploadFile): Promise<void> {
  const used = countUsedMediaPackageSlots(
    getMediaPackageQueue(),
    sharedStore.get(mediaPackageChannelCountAtom),
  );
  const free = MEDIA_PACKAGE_FILE_LIMIT - used;
  if (free <= 0) return showMediaPackageLimit();
  const surplus = files.length - free;
  if (surplus > 0) {
    showMediaPackageLimit(
      `Only ${free} more ${free === 1 ? "file fits" : "files fit"} (max ${MEDIA_PACKAGE_FILE_LIMIT}). ${surplus} ${surplus === 1 ? "was" : "were"} not added.`,
    );
  }

  // All are listed at once: a second pick, a removal or a change of mode must see those that still wait.
  const now = Date.now();
  const items = files.slice(0, free).map((file, index): PickedItem => {
    const id = crypto.randomUUID();
    return {
      id,
      fileId: id,
      file,
      name: file.name,
      status: "claiming",
      modifiedAt: file.lastModified,
      path: getDesktopBridge()?.getPathForFile(file) || undefined,
      addedAt: now - index,
      // What is picked during a presentation is wanted now.
      pressedAt: sharedStore.get(isSendingAtom) ? now : undefined,
      ...sharedStore.get(drmAtStartAtom),
      abortController: new AbortController(),
    };
  });
  updateMediaPackageQueue((listed) => [...listed, ...items]);
  for (const { id, file } of items) void noteAudioTracks(id, file);
  const claims = items.map((item) => ({ item, poster: extractPoster(item.file) }));
  claims.sort((a, b) => Number(b.item.file === next) - Number(a.item.file === next));
  for (const { item, poster } of claims) {
    await claimFor(item, (await poster)?.dataUrl);
    await startRunner();
  }
}

/** Returns the former status, or null when the item is gone or is already being removed. */
export function markMediaPackageItemRemoving(id: string): MediaPackageStatus | null {
  const status = findMediaPackageItem(id)?.status;
  if (!status || status === "removing") return null;
  updateMediaPackageItem(id, { status: "removing", priorStatus: status });
  return status;
}

/** Resolves with undefined when the item is not found, or when its channel could not be released. */
export async function removeMediaPackageItem(id: string): Promise<MediaPackageItem | undefined> {
  const item = findMediaPackageItem(id);
  if (!item) return undefined;
  item.abortController?.abort();
  markMediaPackageItemRemoving(id);
  if (await releaseItemChannel(id)) {
    dropItem(id);
    return item;
  }
  const restored = ({ priorStatus = "error", ...rest }: MediaPackageItem) => ({
    ...rest,
    status: priorStatus,
    // One that had not begun can still be buffered.
    ...(priorStatus === "queued" && { abortController: new AbortController() }),
  });
  updateMediaPackageQueue((items) => items.map((one) => (one.id === id ? restored(one) : one)));
  return undefined;
}

/** For a change of the buffer mode. */
export function removeUnfinishedChannels(sparedChannelId: string | null): void {
  for (const { id } of unfinishedItems(sparedChannelId)) void removeMediaPackageItem(id);
}

/** Buffers what was begun without DRM anew, with it. Returns the names of these files. */
export function protectUnfinishedChannels(
  isBegunWithoutDrm: (item: MediaPackageItem) => boolean,
  isOnAir: (channelId: string) => boolean,
): string[] {
  const begunAnew: string[] = [];
  for (const item of unfinishedItems(null)) {
    const { id, channelId = "", file } = item;
    if (!isBegunWithoutDrm(item) || !file || isOnAir(channelId)) continue;
    deselectSource(({ damFile }) => damFile?.assetId === channelId);
    void removeMediaPackageItem(id).then((removed) => removed && addMediaPackageFiles([file]));
    begunAnew.push(file.name);
  }
  return begunAnew;
}

/**
 * For a page that is going: its requests must outlive it. The spared channel is on air, and a later page releases it once
 * that has ended.
 */
export function abandonUnfinishedChannels(sparedChannelId: string | null): Promise<unknown> {
  const released = unfinishedItems(null).map(async ({ abortController, channelId }) => {
    if (channelId) noteAbandoned(channelId);
    if (channelId === sparedChannelId) return;
    abortController?.abort();
    if (!channelId) return;
    return mediaPackageApi.releaseChannel(channelId, true);
  });
  return Promise.allSettled(released);
}

// The next person must not see these files, and nothing may go on pushing them.
provideSignOutCleaner("channels", () => {
  for (const { status, abortController, channelId } of getMediaPackageQueue()) {
    if (status === "ready") continue;
    abortController?.abort();
    // The service's session ends a moment later.
    if (channelId) mediaPackageApi.releaseChannel(channelId).catch(() => {});
  }
  updateMediaPackageQueue(() => []);
  sharedStore.set(mediaPackageChannelCountAtom, null);
  isSynced = false;
});

/** Merges the service's channels into the list. Never rejects. */
export async function syncMediaPackageChannels({ force = false } = {}): Promise<void> {
  if (isSynced && !force) return;
  isSynced = true;
  sharedStore.set(mediaPackageSyncingAtom, true);
  try {
    const { channels, orphaned } = await listChannels();
    sharedStore.set(mediaPackageChannelCountAtom, channels.length);
    const local = channels.filter(({ source }) => source !== "cloud");
    const items = getMediaPackageQueue();
    const merged = mergeChannels(items, local, mediaPackageReleasingIds, orphaned);
    if (merged.length !== items.length || merged.some((item, index) => item !== items[index])) {
      sharedStore.set(mediaPackageQueueAtom, merged);
    }
    for (const channel of local) rememberThumbnail(channel);
    const working = merged.filter(({ status }) => status !== "ready" && status !== "error");
    clearVanishedMediaPackageSelection(new Set([...channels, ...working].map(({ channelId }) => channelId)));
  } catch (error) {
    isSynced = false;
    console.warn("[MediaPackage] listChannels failed — local count may be stale", error);
  } finally {
    sharedStore.set(mediaPackageSyncingAtom, false);
  }
}

/** The list is of one workspace. What a meeting presents may have been started in another one. */
function clearVanishedMediaPackageSelection(listed: ReadonlySet<string | undefined>): void {
  const isVanished: SourceTest = ({ damFile }) =>
    damFile?.damType === DamType.MEDIAPACKAGE && !listed.has(damFile.assetId);
  if (getDesktopBridge()) {
    explainWithdrawal(isVanished);
    void import("../../../streaming/streaming").then(({ streaming }) => streaming.withdraw(isVanished));
  } else deselectSource(isVanished);
}

/** Asks again when a channel was claimed or released meanwhile, or the workspace changed: the reply may be older. */
async function listChannels() {
  for (;;) {
    const changes = mediaPackageCountChanges();
    const organizationId = sharedStore.get(currentOrganizationIdAtom);
    const channels = await releaseAbandoned(await mediaPackageApi.listChannels());
    const orphaned = await findOrphanedClaims();
    const isSameWorkspace = organizationId === sharedStore.get(currentOrganizationIdAtom);
    if (changes === mediaPackageCountChanges() && isSameWorkspace) return { channels, orphaned };
  }
}

/** Releases what an earlier page could not as it went, unless viewers still see it, and returns the other channels. */
async function releaseAbandoned(channels: MediaPackageChannel[]): Promise<MediaPackageChannel[]> {
  const isHeld = async ({ channelId }: MediaPackageChannel) => {
    if (!wasAbandoned(channelId)) return true;
    await untilOwnPresentationKnown();
    return sharedStore.get(isFileOnAirAtom)(channelId) || !(await releaseChannel(channelId));
  };
  const held = await Promise.all(channels.map(isHeld));
  return channels.filter((_, index) => held[index]);
}

export const showMediaPackageLimit = (text = MEDIA_PACKAGE_LIMIT_TEXT) =>
  void toast.error(text, { group: "mp-channel-limit" });
const dropItem = (id: string) => updateMediaPackageQueue((items) => items.filter((item) => item.id !== id));
const isMadeInPage = (url = "") => /^(data|blob):/.test(url);
/** A proxy may wrap the service's refusal in one of its own. */
const isConflict = (error: unknown) =>
  error instanceof MediaPackageError && (error.status === 409 || /"statusCode":\s*409/.test(error.body));

const unfinishedItems = (sparedChannelId: string | null) =>
  getMediaPackageQueue().filter(
    ({ status, channelId }) => UNFINISHED.includes(status) && channelId !== sparedChannelId,
  );

const addressesOf = ({
  channelId,
  directPlaybackUrl,
  cloudfrontPlaybackUrl,
  thumbnailUrl,
}: MediaPackageChannel) => ({
  channelId,
  directPlaybackUrl,
  cloudfrontPlaybackUrl,
  thumbnailUrl,
});

async function startRunner(): Promise<void> {
  const { processQueue } = await import("./processQueue");
  processQueue();
}

async function claimFor(item: PickedItem, thumbnailUrl?: string) {
  const { id, file, name, useDrm, abortController, modifiedAt, path, addedAt } = item;
  const { signal } = abortController;
  const claim: ChannelClaim = {
    fileName: name,
    thumbnailUrl,
    isDrm: useDrm,
    organizationId: sharedStore.get(currentOrganizationIdAtom),
    segmentSeconds: useDrm ? await predictSegmentSeconds(file).catch(() => undefined) : undefined,
  };
  // Without the signal: the service would make the channel all the same, and only its reply says which to release.
  const claimOnce = () =>
    retryPress(() => {
      signal.throwIfAborted();
      return mediaPackageApi.claimChannel(claim);
    }, signal);
  try {
    const { refuseUnusable } = await import("./processQueue");
    if (await refuseUnusable(item, file)) return;
    const channel = await claimOnce().catch(async (error: unknown) => {
      if (!isConflict(error)) throw error;
      await syncMediaPackageChannels({ force: true });
      await delay(MEDIA_PACKAGE_RETRY_DELAY_MS, signal);
      return claimOnce();
    });
    if (signal.aborted) {
      // If the release fails, the next sync repeats it: no row shows this channel.
      noteAbandoned(channel.channelId);
      return await mediaPackageApi.releaseChannel(channel.channelId);
    }
    noteClaim(channel.channelId);
    noteUploadedVersion(channel.channelId, { modifiedAt, path, addedAt });
    updateMediaPackageItem(id, {
      ...addressesOf(channel),
      thumbnailUrl: channel.thumbnailUrl || thumbnailUrl,
      originSegmentSeconds: channel.segmentDurationSeconds,
      status: "queued",
    });
    adjustMediaPackageChannelCount(1);
    rememberThumbnail(channel);
    // What was added later can be the next client's, and still waits for its channel.
    const isLater = (one: MediaPackageItem) =>
      one.status === "claiming" && (one.addedAt ?? 0) > (addedAt ?? 0);
    if (getMediaPackageQueue().some(isLater)) return;
    const damFile = { assetId: channel.channelId, name, damType: DamType.MEDIAPACKAGE };
    offerSource({
      type: "dam",
      damFile: { ...damFile, sourceDamType: DamType.LOCAL, sourceAssetId: id },
    });
  } catch (error) {
    if (signal.aborted) return;
    if (!isConflict(error))
      // In the service's own words, or in the row's.
      return updateMediaPackageItem(id, { status: "error", error: apiErrorMessage(error) });
    if (findMediaPackageItem(id)?.status !== "removing") dropItem(id);
    showMediaPackageLimit();
  }
}

/** A protected channel can't be resized without arming anew, so it is claimed with the right segment length. */
async function predictSegmentSeconds(file: File): Promise<number | undefined> {
  const duration = await probeMp4Duration(file);
  if (duration <= 0) return undefined;
  const { predictEndpointSegmentSeconds } = await import("../../mediaProcessingEntry");
  return predictEndpointSegmentSeconds(duration, file.size);
}

function mergeChannels(
  items: readonly MediaPackageItem[],
  channels: readonly MediaPackageChannel[],
  releasing: ReadonlySet<string>,
  orphaned: ReadonlySet<string>,
): MediaPackageItem[] {
  const kept = items.flatMap((item) => {
    const channel = channels.find(({ channelId }) => channelId === item.channelId);
    if (!channel) return item.status === "ready" || wasAbandoned(item.channelId ?? "") ? [] : [item];
    const { thumbnailUrl } = channel;
    const isNewer = thumbnailUrl && thumbnailUrl !== item.thumbnailUrl && !isMadeInPage(item.thumbnailUrl);
    return [isNewer ? { ...item, thumbnailUrl } : item];
  });
  const held = new Set(kept.filter(({ status }) => status !== "error").map(({ channelId }) => channelId));
  const versionOf = sharedStore.get(uploadedVersionOfAtom);
  // An unfinished channel may be what another page is filling, unless that page has ended.
  const found = channels
    .filter(
      ({ channelId, status }) =>
        (status !== "ingesting" || orphaned.has(channelId)) &&
        !held.has(channelId) &&
        !releasing.has(channelId) &&
        !kept.some(({ id }) => id === channelId),
    )
    .map((channel): MediaPackageItem => {
      const { channelId: id, fileId, fileName: name = "" } = channel;
      const facts = { ...addressesOf(channel), ...versionOf(id), id, fileId, name };
      return channel.status === "ingesting"
        ? { ...facts, status: "error", error: INTERRUPTED_TEXT }
        : { ...facts, status: "ready" };
    });
  return [...kept, ...found];
}

function rememberThumbnail({ channelId, thumbnailUrl }: MediaPackageChannel): void {
  const known = sharedStore.get(spriteUrlsAtom).get(channelId)?.thumbnailUrl;
  if (!thumbnailUrl || thumbnailUrl === known || isMadeInPage(known)) return;
  sharedStore.set(spriteUrlsAtom, (all) => new Map(all).set(channelId, { thumbnailUrl }));
}
