import { useMemo } from "react";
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
import { type CloudProbeState, useCloudPlaybackProbe } from "../channels/cloudPlaybackProbe";
import { useSelectedChannelProbe } from "../channels/selectedChannelGate";
import { useMediaPackageChannelRefresh } from "../channels/useMediaPackageChannelRefresh";
import { mediaPackageToReadyItem } from "../rows/readyItems";
import type { ReadyList } from "../rows/readyList";

/** The protected channel that is being filled. */
export interface InFlightDrm {
  inFlightDrmChannelId: string | undefined;
  inFlightDrmProbe: CloudProbeState;
}

const inFlightDrmItemAtom = atom((get) => {
  const filled = get(mediaPackageQueueAtom).filter(
    ({ status, channelId }) => status === "ingesting" && channelId && isDrmMediaPackageAsset(channelId),
  );
  return filled.find(({ id }) => id === get(currentChannelAtom)) ?? filled[0];
});

/** Files that are buffered into MediaPackage channels. */
export function useChannelReadyList(): ReadyList & InFlightDrm {
  useMediaPackageChannelRefresh(true);
  useSelectedChannelProbe();
  const queue = useAtomValue(mediaPackageQueueAtom);
  const context = useAtomValue(mediaPackageRowContextAtom);
  const { channelId: inFlightDrmChannelId, progress } = useAtomValue(inFlightDrmItemAtom) ?? {};
  const inFlightDrmProbe = useCloudPlaybackProbe(inFlightDrmChannelId, isPlayableWhileIngesting(progress));
  // What was pushed into a protected channel is served later than into another.
  const unservedId = inFlightDrmProbe === "pending" ? inFlightDrmChannelId : undefined;
  return useMemo(() => {
    const rowContext = { ...context, unservedId };
    return {
      sources: ["mediapackage"],
      items: queue.map((item) => mediaPackageToReadyItem(item, rowContext)),
      select: selectChannelFile,
      remove: removeChannelFile,
      retry: (row) => void retryChannelFile(row),
      inFlightDrmChannelId,
      inFlightDrmProbe,
    };
  }, [queue, context, unservedId, inFlightDrmChannelId, inFlightDrmProbe]);
}
