import { useEffect } from "react";
import { isDrmMediaPackageAsset } from "../../analytics/drmAssets";
import { onEachConnection } from "../../realtime/socket";
import { isPlayableWhileIngesting } from "../../stores/mediaPackageProgress";
import { isPresentingAtom } from "../../stores/presentation";
import { selectedSourceAtom } from "../../stores/selectedSource";
import { atom, followAtom, sharedStore, useAtomValue } from "../../stores/sharedStore";
import { mediaPackageQueueAtom } from "../../stores/uploadQueueState";
import { DamType } from "../../stores/vocabulary";
import { type CloudProbeState, isReadyToPresent, probeCloudPlayback } from "./cloudPlaybackProbe";

const selectedChannelIdAtom = atom((get) => {
  const file = get(selectedSourceAtom)?.damFile;
  return file?.damType === DamType.MEDIAPACKAGE ? file.assetId : undefined;
});

/** What the service has said in the end, by channel. */
const cloudProbesAtom = atom<ReadonlyMap<string, CloudProbeState>>(new Map());

/**
 * What this page pushed into a clear channel is served at once. Of a protected one, and of the selected one if it was filled
 * elsewhere, only the service can tell.
 */
export const unservedChannelsAtom = atom((get): string[] => {
  const items = get(mediaPackageQueueAtom);
  const filled = items.flatMap(({ status, channelId, progress }) => {
    const isDoubtful = status !== "ready" && isPlayableWhileIngesting(progress?.pushed);
    return isDoubtful && channelId && isDrmMediaPackageAsset(channelId) ? [channelId] : [];
  });
  const selected = get(selectedChannelIdAtom);
  const isForeign = selected && !get(isPresentingAtom) && !items.some((item) => item.channelId === selected);
  return [...filled, ...(isForeign ? [selected] : [])].filter((id) => !get(cloudProbesAtom).has(id));
});
const unservedKeyAtom = atom((get) => get(unservedChannelsAtom).join());

/** True also for every source that is no channel. */
export const isSelectedChannelReadyAtom = atom((get) => {
  const selected = get(selectedChannelIdAtom);
  const localItem = get(mediaPackageQueueAtom).find(({ channelId }) => channelId === selected);
  return isReadyToPresent({
    isMediaPackage: selected !== undefined,
    localItem,
    segmentsIngested: localItem?.progress?.pushed.done ?? 0,
    cloudProbe: get(unservedChannelsAtom).includes(selected ?? "") ? "pending" : "ready",
    isDrm: selected !== undefined && isDrmMediaPackageAsset(selected),
  });
});

const askService = (channelId: string, signal: AbortSignal) =>
  probeCloudPlayback(channelId, signal).then(
    (state) => sharedStore.set(cloudProbesAtom, (probes) => new Map(probes).set(channelId, state)),
    () => {},
  );

/** Asks the service for the unserved channels. Returns the function that ends this. */
export function followUnservedChannels(): () => void {
  // What the service couldn't tell during an outage is asked anew after it.
  const stopRenewing = onEachConnection(() =>
    sharedStore.set(
      cloudProbesAtom,
      (probes) => new Map([...probes].filter(([, state]) => state === "ready")),
    ),
  );
  let asking = new AbortController();
  const unfollow = followAtom(unservedKeyAtom, () => {
    asking.abort();
    asking = new AbortController();
    for (const id of sharedStore.get(unservedChannelsAtom)) void askService(id, asking.signal);
  });
  return () => {
    stopRenewing();
    unfollow();
    asking.abort();
  };
}

/** Whether a channel serves a playable stream. Asks for one that `followUnservedChannels` doesn't. */
export function useCloudPlaybackProbe(channelId: string | undefined, enabled: boolean): CloudProbeState {
  const state = useAtomValue(cloudProbesAtom).get(channelId ?? "");
  const isFollowed = useAtomValue(unservedChannelsAtom).includes(channelId ?? "");
  const isAsked = enabled && !isFollowed && state === undefined;
  useEffect(() => {
    if (!isAsked || !channelId) return;
    const asking = new AbortController();
    void askService(channelId, asking.signal);
    return () => asking.abort();
  }, [isAsked, channelId]);
  return (enabled && state) || "pending";
}
