import { useEffect } from "react";
import { isDrmMediaPackageAsset } from "../../analytics/drmAssets";
import { isPlayableWhileIngesting } from "../../stores/mediaPackageProgress";
import { isPresentingAtom } from "../../stores/presentation";
import { selectedSourceAtom } from "../../stores/selectedSource";
import { atom, sharedStore, useAtomValue } from "../../stores/sharedStore";
import { mediaPackageQueueAtom } from "../../stores/uploadQueueState";
import { DamType } from "../../stores/vocabulary";
import { type CloudProbeState, isReadyToPresent, useCloudPlaybackProbe } from "./cloudPlaybackProbe";

const selectedChannelIdAtom = atom((get) => {
  const file = get(selectedSourceAtom)?.damFile;
  return file?.damType === DamType.MEDIAPACKAGE ? file.assetId : undefined;
});
const selectedItemAtom = atom((get) => {
  const selected = get(selectedChannelIdAtom);
  return get(mediaPackageQueueAtom).find(({ channelId }) => channelId === selected);
});
const probeStateAtom = atom<CloudProbeState>("pending");

/** What this page pushed into a clear channel is served at once; of any other channel only the service can tell. */
const isProbeNeededAtom = atom((get) => {
  const channelId = get(selectedChannelIdAtom);
  const item = get(selectedItemAtom);
  if (!channelId || item?.status === "ready") return false;
  if (!item) return !get(isPresentingAtom);
  return isDrmMediaPackageAsset(channelId) && isPlayableWhileIngesting(item.progress);
});

/** True also for every source that is no channel. */
export const isSelectedChannelReadyAtom = atom((get) => {
  const channelId = get(selectedChannelIdAtom);
  return isReadyToPresent({
    isMediaPackage: channelId !== undefined,
    localItem: get(selectedItemAtom),
    cloudProbe: get(probeStateAtom),
    isDrm: channelId !== undefined && isDrmMediaPackageAsset(channelId),
  });
});

/** Keeps `isSelectedChannelReadyAtom` right while mounted. */
export function useSelectedChannelProbe(): void {
  const state = useCloudPlaybackProbe(useAtomValue(selectedChannelIdAtom), useAtomValue(isProbeNeededAtom));
  useEffect(() => sharedStore.set(probeStateAtom, state), [state]);
}
