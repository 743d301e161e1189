import { detectHardwareDrm } from "../../platform/hardwareDrm";
import { clearRoomPlayback, publishPlaybackState } from "../../playback/sync/playbackState";
import type { DamMetadata } from "../../realtime/events/files";
import type { RoomWatermark, WatchAnswer } from "../../realtime/events/streams";
import { activeRoomIdAtom, type WatchBlock, watchBlockAtom } from "../../stores/meetingRoomState";
import { sharedStore } from "../../stores/sharedStore";
import { StreamMode } from "../../stores/vocabulary";
import type { MeetingStreams } from "./meetingStreams";
import { tellRoomEvent } from "./roomEvents";
import { omitKeys, withoutVideoRoom, withVideoRoom, withWatermark } from "./streamList";
import { changeStreamList } from "./streamsState";
import { blockOfRefusal, isGone, trackGuestRefusal, type WatchRefusal } from "./watchBlock";

const drmConfigOf = ({ drmConfig, damMetadata }: WatchAnswer) => drmConfig ?? damMetadata?.drmConfig;

export const needsHardwareDrm = (answer: WatchAnswer): boolean => drmConfigOf(answer)?.hardwareDrm === true;

/** By room, the protection that this device was last checked for: its source may change during the check. */
const checkedConfigs = new Map<string, WatchAnswer["drmConfig"]>();

/** There is one block at a time: another room's must not take the place of the stage's. */
function block(next: WatchBlock): void {
  const activeRoomId = sharedStore.get(activeRoomIdAtom);
  sharedStore.set(watchBlockAtom, (held) =>
    held?.roomId === activeRoomId && next.roomId !== activeRoomId ? held : next,
  );
}

/** Blocks a room whose source this device can't decrypt, and lifts that once the room has another source. */
export function updateHardwareBlock(
  roomId: string,
  drmConfig: WatchAnswer["drmConfig"],
  file?: DamMetadata | null,
): void {
  const reason = "hardware_drm_unsupported";
  if (drmConfig?.hardwareDrm) {
    checkedConfigs.set(roomId, drmConfig);
    void detectHardwareDrm().then((isSupported) => {
      const isCurrent = checkedConfigs.get(roomId) === drmConfig;
      if (isSupported || !isCurrent) return;
      block({
        roomId,
        reason,
        ...(file && { file: { damType: file.damType, manifestUrl: file.manifestUrls?.high } }),
      });
    });
  } else {
    checkedConfigs.delete(roomId);
    sharedStore.set(watchBlockAtom, (held) =>
      held?.roomId === roomId && held.reason === reason ? null : held,
    );
  }
}

/** Rooms whose text watermark has changed since they were last asked for: a response may be older than the change. */
const changedWatermarks = new Set<string>();

/** The same for the playback of files. */
const changedPlayback = new Set<string>();

export const notePlaybackNews = (roomId: string) => void changedPlayback.add(roomId);

export function noteWatchRequest(roomId: string): void {
  changedWatermarks.delete(roomId);
  changedPlayback.delete(roomId);
}

export function takeWatermark(roomId: string, watermark: RoomWatermark): void {
  changedWatermarks.add(roomId);
  changeStreamList((list) => withWatermark(list, roomId, watermark));
}

/** Runs for every response, also for an abandoned request. */
export function takeWatchAnswer(answer: WatchAnswer): void {
  const { roomId, streamType, watermark, webrtcPlaybackState } = answer;
  updateHardwareBlock(roomId, drmConfigOf(answer), answer.damMetadata);
  if (webrtcPlaybackState) publishPlaybackState({ ...webrtcPlaybackState, roomId });
  // The presenter may have gone from a file to a window while the event channel was down.
  else if (streamType === StreamMode.WebRTC && !changedPlayback.has(roomId)) clearRoomPlayback(roomId);
  changeStreamList((list) => {
    const known = withVideoRoom(list, answer);
    if (changedWatermarks.has(roomId)) return known;
    return watermark
      ? withWatermark(known, roomId, watermark)
      : { ...known, watermarks: omitKeys(known.watermarks, [roomId]) };
  });
}

export function takeWatchRefusal(
  refusal: WatchRefusal,
  streams: Pick<MeetingStreams, "removeGoneRoom">,
): void {
  console.warn("[useStreamWatchOrchestration] Watch stream error:", refusal);
  const refused = blockOfRefusal(refusal, sharedStore.get(activeRoomIdAtom));
  if (refused?.reason === "guest_access" || refused?.reason === "forensic_guest") {
    trackGuestRefusal(refused.roomId, "webrtc");
  }
  if (refused) {
    block(refused);
    changeStreamList((list) => withoutVideoRoom(list, refused.roomId));
    tellRoomEvent("watch-refused", { roomId: refused.roomId });
  }
  if (refusal.roomId && isGone(refusal)) streams.removeGoneRoom(refusal.roomId);
}
