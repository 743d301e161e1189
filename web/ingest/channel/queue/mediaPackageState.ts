import { apiErrorStatus } from "../../../api/errors";
import { mediaPackageApi } from "../../../api/mediaPackageApi";
import { atom, sharedStore } from "../../../stores/sharedStore";
import { forgetVersion } from "../../../stores/uploadedVersions";
import { type MediaPackageItem, mediaPackageQueueAtom } from "../../../stores/uploadQueueState";
import { deselectSource, isFileWithKey } from "../../../streaming/sources";

/** How many channels the service holds for this user; null until the first sync. */
export const mediaPackageChannelCountAtom = atom<number | null>(null);
export const mediaPackageSyncingAtom = atom(false);
/** Channels whose release is in flight. A sync neither lists nor counts them. */
export const mediaPackageReleasingIds = new Set<string>();

export const getMediaPackageQueue = () => sharedStore.get(mediaPackageQueueAtom);
export const findMediaPackageItem = (id: string) => getMediaPackageQueue().find((item) => item.id === id);

export function updateMediaPackageQueue(change: (items: MediaPackageItem[]) => MediaPackageItem[]): void {
  sharedStore.set(mediaPackageQueueAtom, change);
}

/** An item that is being removed stays so; a new status becomes the one that a failed removal restores. */
export function updateMediaPackageItem(id: string, patch: Partial<MediaPackageItem>): void {
  const patched = (item: MediaPackageItem): MediaPackageItem =>
    item.status === "removing"
      ? { ...item, ...patch, status: "removing", priorStatus: patch.status ?? item.priorStatus }
      : { ...item, ...patch };
  updateMediaPackageQueue((items) => items.map((item) => (item.id === id ? patched(item) : item)));
}

export const resetMediaPackageProgress = (id: string): void =>
  updateMediaPackageItem(id, { progress: undefined });

let countChanges = 0;
/** Changes with every claim and release: a list of channels that was asked for before is out of date. */
export const mediaPackageCountChanges = () => countChanges;

export function adjustMediaPackageChannelCount(delta: number): void {
  countChanges++;
  sharedStore.set(mediaPackageChannelCountAtom, (count) => Math.max(0, (count ?? 0) + delta));
}

export function countUsedMediaPackageSlots(
  items: readonly MediaPackageItem[],
  serverCount: number | null,
): number {
  const count = (test: (item: MediaPackageItem) => boolean) => items.filter(test).length;
  const leaving = count(
    ({ status, channelId = "" }) => status === "removing" && mediaPackageReleasingIds.has(channelId),
  );
  const coming = count(({ status, channelId }) => status === "claiming" && !channelId);
  return Math.max(
    (serverCount ?? 0) - leaving + coming,
    count(({ status }) => status !== "error" && status !== "removing"),
  );
}

const releases = new Map<string, Promise<boolean>>();

/**
 * Releases the item's channel and forgets it, so that its slot is counted down once however many callers ask.
 * Resolves with false when the service still holds it.
 */
export async function releaseItemChannel(id: string): Promise<boolean> {
  const channelId = findMediaPackageItem(id)?.channelId;
  if (!channelId) return true;
  const releasing = releases.get(id) ?? release(id, channelId).finally(() => releases.delete(id));
  releases.set(id, releasing);
  return releasing;
}

async function release(id: string, channelId: string): Promise<boolean> {
  deselectSource(isFileWithKey(channelId));
  if (!(await releaseChannel(channelId))) return false;
  forgetVersion(channelId);
  adjustMediaPackageChannelCount(-1);
  updateMediaPackageItem(id, { channelId: undefined });
  return true;
}

/** Resolves with false when the service still holds the channel. */
export async function releaseChannel(channelId: string): Promise<boolean> {
  mediaPackageReleasingIds.add(channelId);
  try {
    await mediaPackageApi.releaseChannel(channelId);
  } catch (error) {
    if (![404, 409].includes(apiErrorStatus(error) ?? 0)) {
      console.error(`[MediaPackage] releaseChannel failed for ${channelId}:`, error);
      return false;
    }
  } finally {
    mediaPackageReleasingIds.delete(channelId);
  }
  return true;
}
