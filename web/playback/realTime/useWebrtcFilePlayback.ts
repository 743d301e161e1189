import { type RefObject, useEffect, useState } from "react";
import { installPressTracking } from "../sync/playbackPress";
import { getPlaybackRecordChannel } from "../sync/playbackRecordChannel";
import { NOOP_PLAYBACK_CONTROLS, type PlaybackControls } from "../sync/playbackState";
import { usePlaybackController } from "./usePlaybackController";
import { openWebrtcFile, type WebrtcFilePlaybackDeps } from "./webrtcFilePlayback";

export interface WebrtcFileRoom extends Pick<WebrtcFilePlaybackDeps, "roomId" | "overlay"> {
  videoRef: RefObject<HTMLVideoElement | null>;
}

/** Follows and steers a room's real-time file while mounted. */
export function useWebrtcFilePlayback({ roomId, overlay, videoRef }: WebrtcFileRoom): PlaybackControls {
  const [file, setFile] = useState<ReturnType<typeof openWebrtcFile> | null>(null);
  useEffect(() => {
    installPressTracking(document);
    const channel = getPlaybackRecordChannel();
    setFile(openWebrtcFile({ roomId, channel, overlay, getVideo: () => videoRef.current }));
    return () => setFile(null);
  }, [roomId, overlay, videoRef]);
  const playback = usePlaybackController(file?.input ?? null);
  useEffect(() => (playback ? file?.bind(playback) : undefined), [file, playback]);
  return playback?.controller ?? NOOP_PLAYBACK_CONTROLS;
}
