import { useEffect } from "react";
import { endLivePublishes, reportOrphanedLivePublishes } from "../../analytics/mediaAnalytics";
import { uploadQueue } from "../../ingest/upload/queue/uploadQueue";
import { resumeBufferedUploadItem } from "../../ingest/upload/resume/resumeBufferedUploadItem";
import { getDesktopBridge } from "../../platform/getDesktopBridge";
import { type StreamEntry, streamEvents } from "../../realtime/events/streams";
import { hear } from "../../realtime/hear";
import { getStoredPublisherRoomId } from "../../stores/activityState";
import { currentUserIdAtom } from "../../stores/identityState";
import { useAtomValue } from "../../stores/sharedStore";
import { DamType, StreamMode } from "../../stores/vocabulary";
import { checkDamAssetCompleted } from "../../streaming/damAssetCompleted";
import { tellPageCrashed } from "../../streaming/desktop/tellPageCrashed";
import { resumeFile } from "../../streaming/resumeFile";
import { forgetStoredRoom } from "../../streaming/seat/heldRoom";
import { listedPresentation, ownSeat } from "../../streaming/seat/ownSeat";
import { type BufferedSource, restoreFile } from "../../streaming/store/publisherRecords";

/** Holds for the life of the page. */
let hasTriedResume = false;

/** After a reload, takes up the buffered presentation that the room still shows, and ends any other. */
export function useResumePresentation(): void {
  const userId = useAtomValue(currentUserIdAtom);

  useEffect(() => {
    if (!getDesktopBridge() || !userId) return;
    return hear(streamEvents, {
      "streams-sync": ({ type, streams }) => {
        if (type === "full") followOwnStream(streams.find((stream) => stream.userId === userId));
      },
    });
  }, [userId]);
}

function followOwnStream(own: StreamEntry | undefined): void {
  if (!own) {
    // The service ended it meanwhile, unless a node doesn't know it yet.
    const leftOver = getStoredPublisherRoomId();
    if (!leftOver || ownSeat.record() || ownSeat.hasLeftover()) return;
    reportOrphanedLivePublishes(leftOver);
    forgetStoredRoom();
    return;
  }
  if (!ownSeat.isLeftover(listedPresentation(own))) return;
  const { assetId, damType } = own.damMetadata ?? {};
  if (own.streamType !== StreamMode.DAM || !assetId) stopOrphan(own);
  else void resume(own, { assetId, damType: (damType as DamType | undefined) ?? DamType.LOCAL });
}

async function resume(own: StreamEntry, { assetId, damType }: BufferedSource): Promise<void> {
  if (hasTriedResume) return;
  hasTriedResume = true;
  const isComplete = await checkDamAssetCompleted(assetId, damType);
  const upload = isComplete ? null : await resumeBufferedUploadItem(assetId, damType);
  // Something else may have been started meanwhile, which `stopOrphan` would end.
  if (!ownSeat.isLeftover(listedPresentation(own))) return;
  // It may have been completed while the service answered. Else nobody could finish or stop what the room shows.
  const isStored = isComplete || uploadQueue.getItemById(assetId)?.status === "completed";
  if (!isStored && !upload) return stopOrphan(own);
  if (!ownSeat.resume("buffered", { sourceType: "desktop" })) return;

  const stored = restoreFile(assetId, damType);
  const damFile = { ...stored, name: upload?.fileName ?? stored.name };
  resumeFile(own.roomId, damFile);
}

function stopOrphan(own: StreamEntry): void {
  const { roomId } = own;
  endLivePublishes({ roomId, endReason: "orphan" });
  reportOrphanedLivePublishes(roomId);
  forgetStoredRoom();
  getDesktopBridge()
    ?.streaming.stopJanusPublishing()
    .catch((error) =>
      console.warn("[Desktop.useSocketEvents] stopJanusPublishing failed during reload stop:", error),
    );
  tellPageCrashed(roomId);
  ownSeat.abandon();
  ownSeat.takeEntry(listedPresentation(own));
}
