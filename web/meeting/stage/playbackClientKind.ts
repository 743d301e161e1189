import { DAMClient } from "../../playback/sync/damClient";
import { useRoomPlaybackState } from "../../playback/sync/playbackState";
import { activeRoomIdAtom, isOwnRoomShownAtom } from "../../stores/meetingRoomState";
import { atom, useAtomValue } from "../../stores/sharedStore";
import { DamType, isCaptureSourceType, SourceType, StreamMode } from "../../stores/vocabulary";
import { useMeetingIdentity } from "../session/useMeetingIdentity";
import { streamListAtom } from "../streams/streamsState";
import type { RoomClient } from "./stageSource";
import { isFileUndecryptableAtom, unseenFileAtom } from "./unseenFile";

/** The stage shows a screen or window that this account presents. */
export const isOwnCaptureShownAtom = atom((get) => {
  if (!get(isOwnRoomShownAtom)) return false;
  const roomId = get(activeRoomIdAtom);
  const room = get(streamListAtom).videoRooms.find(({ id }) => id === roomId);
  return room?.stream_type === StreamMode.BufferedScreenshare || isCaptureSourceType(room?.sourceType);
});

interface ShownClient {
  isDAM: boolean;
  hasClient: boolean;
  structuralState: { sourceType?: string | null } | null;
}

/** A live client whose presenter sends a file in real time. */
export const isWebrtcFileStream = ({ isDAM, hasClient, structuralState }: ShownClient): boolean =>
  !isDAM && hasClient && structuralState?.sourceType === SourceType.File;

/** Which kind of synchronised file the active room's client shows, if any. */
export function usePlaybackClientKind(client: RoomClient | null) {
  // A live client learns its room only when it joins, and that renders nothing.
  const roomId = useAtomValue(activeRoomIdAtom);
  const isDAM = client instanceof DAMClient;
  const hasClient = client !== null;
  const reported = useRoomPlaybackState(hasClient && !isDAM ? roomId : null);
  const { videoRooms } = useAtomValue(streamListAtom);
  const sourceType = reported?.sourceType ?? videoRooms.find(({ id }) => id === roomId)?.sourceType;
  // The client of the film before may still be there, without a player.
  const isUndecryptable = useAtomValue(isFileUndecryptableAtom);
  // A buffered screenshare is live: it has no timeline.
  const isBufferedFile = isDAM && client.getDAMStreamData().damType !== DamType.MEDIAMTX && !isUndecryptable;
  return {
    /** Null also for a buffered screenshare, and for a file that this browser can't show. */
    fileClient: isBufferedFile ? client : null,
    isDAMActiveClient: isDAM,
    /** As the presenter of a live stream last reported it. */
    webrtcPlaybackState: reported,
    isWebRTCFileStream:
      reported !== null && isWebrtcFileStream({ isDAM, hasClient, structuralState: { sourceType } }),
  };
}

export function usePlaybackControlVisibility(client: RoomClient | null) {
  const { isGuest } = useMeetingIdentity();
  const { fileClient, isWebRTCFileStream } = usePlaybackClientKind(client);
  const isUnseen = useAtomValue(unseenFileAtom) !== null;
  const showSeekBar = fileClient !== null || isWebRTCFileStream || isUnseen;
  return { showVolume: client !== null, showPlayback: showSeekBar && !isGuest, showSeekBar };
}
