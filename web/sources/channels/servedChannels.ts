import { isDrmMediaPackageAsset } from "../../analytics/drmAssets";
import { mediaPackageApi } from "../../api/mediaPackageApi";
import { delay } from "../../lib/delay";
import { isPlayableWhileIngesting } from "../../stores/mediaPackageProgress";
import { isPresentingAtom } from "../../stores/presentation";
import { selectedSourceAtom } from "../../stores/selectedSource";
import { atom, followAtom, sharedStore } from "../../stores/sharedStore";
import { mediaPackageQueueAtom } from "../../stores/uploadQueueState";
import { DamType } from "../../stores/vocabulary";

const PROBE_INTERVAL_MS = 3000;
const MAX_FAILURES = 3;

const selectedChannelIdAtom = atom((get) => {
  const file = get(selectedSourceAtom)?.damFile;
  return file?.damType === DamType.MEDIAPACKAGE ? file.assetId : undefined;
});

/** Channels that have served a playable stream, or of which the service can't tell. */
const servedChannelsAtom = atom<ReadonlySet<string>>(new Set<string>());

/**
 * What this page pushed into a clear channel is served at once. Of a protected one, and of the selected one if it was filled
 * elsewhere, only the service can tell.
 */
export const unservedChannelsAtom = atom((get): string[] => {
  const items = get(mediaPackageQueueAtom);
  const filled = items.flatMap(({ status, channelId, progress }) => {
    const isDoubtful = status !== "ready" && isPlayableWhileIngesting(progress);
    return isDoubtful && channelId && isDrmMediaPackageAsset(channelId) ? [channelId] : [];
  });
  const selected = get(selectedChannelIdAtom);
  const isForeign = selected && !get(isPresentingAtom) && !items.some((item) => item.channelId === selected);
  return [...filled, ...(isForeign ? [selected] : [])].filter((id) => !get(servedChannelsAtom).has(id));
});
const unservedKeyAtom = atom((get) => get(unservedChannelsAtom).join());

/** Enough of the selected channel is served to present it. True also for every source that is no channel. */
export const isSelectedChannelReadyAtom = atom((get) => {
  const selected = get(selectedChannelIdAtom);
  const item = get(mediaPackageQueueAtom).find(({ channelId }) => channelId === selected);
  if (!selected || item?.status === "ready") return true;
  if (get(unservedChannelsAtom).includes(selected)) return false;
  if (!item) return true;
  const isBegun = item.status !== "queued" && item.status !== "claiming" && item.masterPushed === true;
  return isBegun && isPlayableWhileIngesting(item.progress);
});

/** Asks the service for the unserved channels. Returns the function that ends this. */
export function followUnservedChannels(): () => void {
  let asking = new AbortController();
  const unfollow = followAtom(unservedKeyAtom, () => {
    asking.abort();
    asking = new AbortController();
    for (const id of sharedStore.get(unservedChannelsAtom)) {
      untilServed(id, asking.signal).then(
        () => sharedStore.set(servedChannelsAtom, (served) => new Set(served).add(id)),
        () => {},
      );
    }
  });
  return () => {
    unfollow();
    asking.abort();
  };
}

/** Resolves also when the service can't tell. */
async function untilServed(channelId: string, signal: AbortSignal): Promise<void> {
  for (let failures = 0; ; ) {
    const probe = await mediaPackageApi.probePlayback(channelId).catch(() => null);
    signal.throwIfAborted();
    if (probe?.ready && !probe.outOfSpec && (probe.duration ?? 0) > 0) return;
    failures = probe ? 0 : failures + 1;
    if (failures === MAX_FAILURES) return;
    await delay(PROBE_INTERVAL_MS, signal);
  }
}
