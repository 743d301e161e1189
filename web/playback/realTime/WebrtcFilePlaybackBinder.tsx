import { useAtomValue } from "../../stores/sharedStore";
import { WebRTCStreamController } from "../controls/seekBar/WebRTCStreamController";
import { webrtcFileControlsAtom, webrtcFilePlaybackStateAtom } from "../sync/playbackState";
import { useWebrtcFilePlayback, type WebrtcFileRoom } from "./useWebrtcFilePlayback";

/** Ties the stage to the room's real-time file. */
export function WebrtcFilePlaybackBinder(room: WebrtcFileRoom) {
  useWebrtcFilePlayback(room);
  return null;
}

interface WebrtcFileSeekBarProps {
  roomId: string;
  disabled: boolean;
  readOnly: boolean;
  isHidden: boolean;
}

export function WebrtcFileSeekBar({ roomId, ...seekBar }: WebrtcFileSeekBarProps) {
  const state = useAtomValue(webrtcFilePlaybackStateAtom);
  const { seek } = useAtomValue(webrtcFileControlsAtom);
  if (state?.roomId !== roomId) return null;
  const { record, duration } = state;
  return (
    <WebRTCStreamController roomId={roomId} record={record} duration={duration} onSeek={seek} {...seekBar} />
  );
}
