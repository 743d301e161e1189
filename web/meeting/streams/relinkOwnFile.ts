import { isDesktopApp, type StreamEntry } from "../../realtime/events/streams";
import { arePublisherHeartbeatsSent } from "../../realtime/publisherHeartbeat";
import { heldRoomAtom, publisherRoomIdAtom } from "../../stores/activityState";
import { isSameSource, type SelectedSource } from "../../stores/selectedSource";
import { sharedStore } from "../../stores/sharedStore";
import { DamType, StreamMode } from "../../stores/vocabulary";
import { checkDamAssetCompleted } from "../../streaming/damAssetCompleted";
import { resumeFile } from "../../streaming/resumeFile";
import { joinRoom, leaveJoinedRoom, noteFinished } from "../../streaming/seat/heldRoom";
import { listedPresentation, ownSeat } from "../../streaming/seat/ownSeat";
import { deselectSource, offerSource } from "../../streaming/sources";
import { restoreFile, startProtectionRecord } from "../../streaming/store/publisherRecords";

/** They end with the page that sends them. */
const LIVE_MODES: readonly StreamMode[] = [StreamMode.WebRTC, StreamMode.BufferedScreenshare];

/**
 * Ends what a crashed page of this tab sent live: the service would keep it for half a minute, and viewers its last
 * frame.
 */
async function endLeftBehind(own: StreamEntry): Promise<void> {
  // A duplicated tab has a copy of what the first one stored, and that one still presents.
  if (await arePublisherHeartbeatsSent()) return;
  const entry = listedPresentation(own);
  if (!ownSeat.isLeftover(entry)) return;
  console.warn("[useStreams] WebRTC stream detected after reload — tearing down stale stream", own.roomId);
  ownSeat.abandon();
  ownSeat.takeEntry(entry);
}

/** Joins the participant's own buffered file to the presenter's panels, which forget it with a reload. */
export function createOwnFileLink() {
  let linked: string | null = null;

  const link = (roomId: string, assetId: string, damType: DamType) => {
    const source: SelectedSource = { type: "dam", damFile: restoreFile(assetId, damType) };
    const former = sharedStore.get(heldRoomAtom)?.source;
    joinRoom(roomId, source);
    // What was selected only because it was presented gives way to the next file.
    if (former && !isSameSource(former, source)) deselectSource((selected) => isSameSource(selected, former));
    offerSource(source);
  };

  /** An upload that was cut off with the page before can't be finished, so its seat isn't kept. */
  const resume = async (roomId: string, assetId: string, damType: DamType) => {
    // A duplicated tab starts with a copy of what the first one stored, and that one still presents.
    const isDuplicate = await arePublisherHeartbeatsSent();
    const isComplete = await checkDamAssetCompleted(assetId, damType);
    if (!isComplete) return;
    if (isDuplicate) return noteFinished(roomId);
    const hasResumed = ownSeat.resume("buffered", { sourceType: "meeting-room" });
    if (hasResumed) resumeFile(roomId, restoreFile(assetId, damType));
  };

  return {
    forget() {
      linked = null;
    },

    /** Called with the participant's own entry of each full list. */
    follow(own: StreamEntry | undefined): void {
      const assetId = own?.damMetadata?.assetId;
      const roomIdBefore = sharedStore.get(publisherRoomIdAtom);
      if (!own || own.streamType !== StreamMode.DAM || !assetId) {
        linked = null;
        if (roomIdBefore) leaveJoinedRoom(roomIdBefore);
        if (own && LIVE_MODES.includes(own.streamType)) void endLeftBehind(own);
        return;
      }
      const { roomId } = own;
      // Whether another device has taken this page's seat is decided by the seat, and not certain yet.
      if ((ownSeat.record()?.roomId ?? roomId) !== roomId) return;
      if (roomIdBefore && roomIdBefore !== roomId) leaveJoinedRoom(roomIdBefore);
      const damType = (own.damMetadata?.damType ?? DamType.LOCAL) as DamType;
      const isLeftover = ownSeat.isLeftover(listedPresentation(own));
      const isOfThisTab = isLeftover || ownSeat.record()?.roomId === roomId;
      const key = `${roomId}::${assetId}`;
      // What the desktop app presents belongs to its own console.
      if (key !== linked && (isOfThisTab || !isDesktopApp(own))) {
        linked = key;
        // Another device or tab has started it, perhaps without the protection that this one presented with last.
        if (!isOfThisTab || startProtectionRecord.read() === null)
          startProtectionRecord.write(own.drmEnabled ? "drm" : "");
        link(roomId, assetId, damType);
        if (!isLeftover) {
          void checkDamAssetCompleted(assetId, damType).then((isComplete) => {
            if (isComplete && linked === key) noteFinished(roomId);
          });
        }
      }
      if (isLeftover) void resume(roomId, assetId, damType);
    },
  };
}
