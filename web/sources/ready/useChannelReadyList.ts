import { useMemo } from "react";
import { isDrmMediaPackageAsset } from "../../analytics/drmAssets";
import { atom, useAtomValue } from "../../stores/sharedStore";
import { mediaPackageQueueAtom } from "../../stores/uploadQueueState";
import {
  isIngestPlayableAtom,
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

const inFlightDrmChannelIdAtom = atom(
  (get) =>
    get(mediaPackageQueueAtom).find(
      ({ status, channelId }) => status === "ingesting" && channelId && isDrmMediaPackageAsset(channelId),
    )?.channelId,
);

/** Files that are buffered into MediaPackage channels. */
export function useChannelReadyList(): ReadyList & InFlightDrm {
  useMediaPackageChannelRefresh(true);
  useSelectedChannelProbe();
  const queue = useAtomValue(mediaPackageQueueAtom);
  const context = useAtomValue(mediaPackageRowContextAtom);
  const inFlightDrmChannelId = useAtomValue(inFlightDrmChannelIdAtom);
  const inFlightDrmProbe = useCloudPlaybackProbe(inFlightDrmChannelId, useAtomValue(isIngestPlayableAtom));
  // What was pushed into a protected channel is served later than into another.
  const isServed = !inFlightDrmChannelId || inFlightDrmProbe !== "pending";
  return useMemo(() => {
    const rowContext = { ...context, hasEnoughSegments: context.hasEnoughSegments && isServed };
    return {
      sources: ["mediapackage"],
      items: queue.map((item) => mediaPackageToReadyItem(item, rowContext)),
      select: selectChannelFile,
      remove: removeChannelFile,
      retry: (row) => void retryChannelFile(row),
      inFlightDrmChannelId,
      inFlightDrmProbe,
    };
  }, [queue, context, isServed, inFlightDrmChannelId, inFlightDrmProbe]);
}
