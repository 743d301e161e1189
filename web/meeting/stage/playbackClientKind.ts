import { DAMClient } from "../../playback/sync/damClient";
import { useRoomPlaybackState } from "../../playback/sync/playbackState";
import { activeRoomIdAtom, isOwnRoomShownAtom } from "../../stores/meetingRoomState";
import { atom, useAtomValue } from "../../stores/sharedStore";
import { DamType, isCaptureSourceType, SourceType, StreamMode } from "../../stores/vocabulary";
import { streamListAtom } from "../streams/streamsState";
import type { RoomClient } from "./stageSource";
import { isFileUndecryptableAtom, unseenFileAtom } from "./unseenFile";

/** The stage shows a screen or window that this account presents. */
export const isOwnCaptureShownAtom = atom((get) => {
  if (!get(isOwnRoomShownAtom)) return false;
  const roomId = get(activeRoomIdAtom);
  const room = get(streamListAtom).videoRooms.find(({ id }) => id === roomId);
  return room?.streamType === StreamMode.BufferedScreenshare || isCaptureSourceType(room?.sourceType);
});

/** Which kind of synchronised file the active room's client shows. At most one of the two results is set. */
export function usePlaybackClientKind(client: RoomClient | null) {
  // A live client learns its room only when it joins, and that renders nothing.
  const roomId = useAtomValue(activeRoomIdAtom);
  const reported = useRoomPlaybackState(client && !(client instanceof DAMClient) ? roomId : null);
  const { videoRooms } = useAtomValue(streamListAtom);
  const sourceType = reported?.sourceType ?? videoRooms.find(({ id }) => id === roomId)?.sourceType;
  // The client of the film before may still be there, without a player.
  const isUndecryptable = useAtomValue(isFileUndecryptableAtom);
  // A buffered screenshare is live: it has no timeline.
  const isBufferedFile =
    client instanceof DAMClient && client.getDAMStreamData().damType !== DamType.MEDIAMTX && !isUndecryptable;
  return {
    fileClient: isBufferedFile ? client : null,
    /** A real-time file, as its presenter last reported it. */
    webrtcFileState: sourceType === SourceType.File ? reported : null,
  };
}

export function usePlaybackControlVisibility(client: RoomClient | null) {
  const { fileClient, webrtcFileState } = usePlaybackClientKind(client);
  const isUnseen = useAtomValue(unseenFileAtom) !== null;
  return {
    showVolume: client !== null,
    showSeekBar: fileClient !== null || webrtcFileState !== null || isUnseen,
  };
}
