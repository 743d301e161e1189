import { useEffect, useMemo } from "react";
import { isDrmMediaPackageAsset } from "../../analytics/drmAssets";
import { isPlayableWhileIngesting } from "../../stores/mediaPackageProgress";
import { atom, useAtomValue } from "../../stores/sharedStore";
import { currentChannelAtom, mediaPackageQueueAtom } from "../../stores/uploadQueueState";
import {
  mediaPackageRowContextAtom,
  removeChannelFile,
  retryChannelFile,
  selectChannelFile,
} from "../channels/channelFiles";
import type { CloudProbeState } from "../channels/cloudPlaybackProbe";
import {
  followUnservedChannels,
  unservedChannelsAtom,
  useCloudPlaybackProbe,
} from "../channels/servedChannels";
import { useMediaPackageChannelRefresh } from "../channels/useMediaPackageChannelRefresh";
import { mediaPackageToReadyItem } from "../rows/readyItems";
import type { ReadyList } from "../rows/readyList";

export interface InFlightDrm {
  inFlightDrmChannelId: string | undefined;
  inFlightDrmProbe: CloudProbeState;
}

/** The protected channel that is being filled. */
const inFlightDrmItemAtom = atom((get) => {
  const filled = get(mediaPackageQueueAtom).filter(
    ({ status, channelId }) => status === "ingesting" && channelId && isDrmMediaPackageAsset(channelId),
  );
  return filled.find(({ id }) => id === get(currentChannelAtom)) ?? filled[0];
});

/** Files that are buffered into MediaPackage channels. */
export function useChannelReadyList(): ReadyList & InFlightDrm {
  useMediaPackageChannelRefresh(true);
  useEffect(followUnservedChannels, []);
  const queue = useAtomValue(mediaPackageQueueAtom);
  const context = useAtomValue(mediaPackageRowContextAtom);
  const { channelId: inFlightDrmChannelId, progress } = useAtomValue(inFlightDrmItemAtom) ?? {};
  const inFlightDrmProbe = useCloudPlaybackProbe(
    inFlightDrmChannelId,
    isPlayableWhileIngesting(progress?.pushed),
  );
  const unservedChannels = useAtomValue(unservedChannelsAtom);
  return useMemo(() => {
    const rowContext = { ...context, unservedChannels };
    return {
      sources: ["mediapackage"],
      items: queue.map((item) => mediaPackageToReadyItem(item, rowContext)),
      select: selectChannelFile,
      remove: removeChannelFile,
      retry: (row) => void retryChannelFile(row),
      inFlightDrmChannelId,
      inFlightDrmProbe,
    };
  }, [queue, context, unservedChannels, inFlightDrmChannelId, inFlightDrmProbe]);
}
