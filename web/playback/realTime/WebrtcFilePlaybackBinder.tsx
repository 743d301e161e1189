import { type RefObject, useEffect } from "react";
import { useAtomValue } from "../../stores/sharedStore";
import { WebRTCStreamController } from "../controls/seekBar/WebRTCStreamController";
import { installPressTracking } from "../sync/playbackPress";
import { getPlaybackRecordChannel } from "../sync/playbackRecordChannel";
import { webrtcFileControlsAtom, webrtcFilePlaybackStateAtom } from "../sync/playbackState";
import { runWebrtcFilePlayback, type WebrtcFilePlaybackDeps } from "./webrtcFilePlayback";

interface WebrtcFileRoom extends Pick<WebrtcFilePlaybackDeps, "roomId" | "overlay"> {
  videoRef: RefObject<HTMLVideoElement | null>;
}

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

function useWebrtcFilePlayback({ roomId, overlay, videoRef }: WebrtcFileRoom): void {
  useEffect(() => {
    installPressTracking(document);
    const ending = new AbortController();
    const channel = getPlaybackRecordChannel();
    runWebrtcFilePlayback({ roomId, channel, overlay, getVideo: () => videoRef.current }, ending.signal);
    return () => ending.abort();
  }, [roomId, overlay, videoRef]);
}
