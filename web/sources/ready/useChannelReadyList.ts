import { useEffect, useMemo } from "react";
import { useAtomValue } from "../../stores/sharedStore";
import { mediaPackageQueueAtom } from "../../stores/uploadQueueState";
import {
  mediaPackageRowContextAtom,
  removeChannelFile,
  retryChannelFile,
  selectChannelFile,
} from "../channels/channelFiles";
import { followUnservedChannels, unservedChannelsAtom } from "../channels/servedChannels";
import { useMediaPackageChannelRefresh } from "../channels/useMediaPackageChannelRefresh";
import { mediaPackageToReadyItem } from "../rows/readyItems";
import type { ReadyList } from "../rows/readyList";

/** Files that are buffered into MediaPackage channels. */
export function useChannelReadyList(): ReadyList {
  useMediaPackageChannelRefresh(true);
  useEffect(followUnservedChannels, []);
  const queue = useAtomValue(mediaPackageQueueAtom);
  const context = useAtomValue(mediaPackageRowContextAtom);
  const unservedChannels = useAtomValue(unservedChannelsAtom);
  return useMemo(() => {
    const rowContext = { ...context, unservedChannels };
    return {
      sources: ["mediapackage"],
      items: queue.map((item) => mediaPackageToReadyItem(item, rowContext)),
      select: selectChannelFile,
      remove: removeChannelFile,
      retry: (row) => void retryChannelFile(row),
    };
  }, [queue, context, unservedChannels]);
}
