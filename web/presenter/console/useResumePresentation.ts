import { useEffect } from "react";
import {
  endLivePublishes,
  reportOrphanedLivePublishes,
  resumeLivePublish,
} from "../../analytics/livePublishes";
import { resumeBufferedUploadItem } from "../../ingest/upload/resume/resumeBufferedUploadItem";
import { desktopBridge } from "../../platform/desktopBridge";
import { type StreamEntry, streamEvents } from "../../realtime/events/streams";
import { onEvents } from "../../realtime/onEvents";
import { useCurrentSocket } from "../../realtime/useCurrentSocket";
import { getStoredPublisherRoomId, publisherRoomIdAtom } from "../../stores/activityState";
import { currentUserIdAtom } from "../../stores/identityState";
import type { SelectedSource } from "../../stores/selectedSource";
import { sharedStore, useAtomValue } from "../../stores/sharedStore";
import { upsertUploadItemAtom } from "../../stores/uploadQueueState";
import { DamType, StreamMode } from "../../stores/vocabulary";
import { checkDamAssetCompleted } from "../../streaming/damAssetCompleted";
import { damPublishRecord } from "../../streaming/pipelines/bufferedPipeline";
import {
  type BufferedSource,
  getStoredBufferedSource,
  restoreFile,
  serverUrlRecord,
} from "../../streaming/store/publisherRecords";
import { streamingStoreActions } from "../../streaming/store/streamingStoreActions";
import { streaming } from "../../streaming/streaming";

// Both hold for the life of the page.
let hasTriedResume = false;
let hasSeenFullSync = false;

const isLeftOver = (roomId: string) =>
  !sharedStore.get(publisherRoomIdAtom) && getStoredPublisherRoomId() === roomId;

/** After a reload, takes up the buffered presentation that the room still shows, and ends any other. */
export function useResumePresentation(): void {
  const userId = useAtomValue(currentUserIdAtom);
  const socket = useCurrentSocket();

  useEffect(() => {
    const [roomId, source] = [getStoredPublisherRoomId(), getStoredBufferedSource()];
    if (desktopBridge() && userId && roomId && source && isLeftOver(roomId)) void resume(roomId, source);
  }, [userId]);

  useEffect(() => {
    if (!desktopBridge() || !socket || !userId) return;
    return onEvents(socket, streamEvents.toPage, {
      "streams-sync": ({ type, streams }) => {
        if (type === "full") followOwnStream(streams.find((stream) => stream.userId === userId));
      },
    });
  }, [socket, userId]);
}

function followOwnStream(own: StreamEntry | undefined): void {
  const isFirst = !hasSeenFullSync;
  hasSeenFullSync = true;
  // Between the lock and "publisher-ready" the console has a room that no list names yet.
  if (sharedStore.get(publisherRoomIdAtom)) return;
  if (!own) {
    // The service ended it meanwhile. The shell's clean-up may not have looked yet, and won't find the room now.
    const leftOver = getStoredPublisherRoomId();
    if (leftOver) reportOrphanedLivePublishes(leftOver);
    streamingStoreActions.setPublisherRoomId(null);
  }
  if (!own || !isFirst || !isLeftOver(own.roomId)) return;
  const { assetId, damType } = own.damMetadata ?? {};
  if (own.streamType !== StreamMode.DAM || !assetId) stopOrphan(own.roomId);
  else void resume(own.roomId, { assetId, damType: (damType as DamType | undefined) ?? DamType.LOCAL });
}

async function resume(roomId: string, { assetId, damType }: BufferedSource): Promise<void> {
  if (hasTriedResume) return;
  hasTriedResume = true;
  const isComplete = await checkDamAssetCompleted(assetId, damType);
  const upload = isComplete ? null : await resumeBufferedUploadItem(assetId, damType);
  if (!isLeftOver(roomId)) return;
  // Nobody could finish or stop what the room shows.
  if (!isComplete && !upload) return stopOrphan(roomId);

  const stored = restoreFile(assetId, damType);
  const damFile = { ...stored, name: upload?.fileName ?? stored.name };
  const source: SelectedSource = { type: "dam", damFile };
  streamingStoreActions.setSelectedSource(source);
  streamingStoreActions.setPublisherRoomId(roomId, source);
  if (upload) sharedStore.set(upsertUploadItemAtom, upload);
  resumeLivePublish("dam", damPublishRecord(damFile, roomId));
}

function stopOrphan(roomId: string): void {
  endLivePublishes({ roomId, endReason: "orphan" });
  reportOrphanedLivePublishes(roomId);
  streamingStoreActions.setPublisherRoomId(null);
  serverUrlRecord.write(null);
  desktopBridge()
    ?.streaming.stopJanusPublishing()
    .catch((error) =>
      console.warn("[Desktop.useSocketEvents] stopJanusPublishing failed during reload stop:", error),
    );
  void streaming.giveBackSeat(roomId, { isLeftOver: true });
}
