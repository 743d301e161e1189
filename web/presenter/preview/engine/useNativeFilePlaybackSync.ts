import { useEffect, useMemo } from "react";
import { getDesktopBridge } from "../../../platform/getDesktopBridge";
import { applyPlaybackAction } from "../../../playback/publisher/applyPlaybackAction";
import { recordMatchesWebrtcFile } from "../../../playback/publisher/fileIdentity";
import { PERIODIC_ACK_MS, type PublisherPlayer } from "../../../playback/publisher/publisherPlaybackSync";
import { usePublisherPlaybackSync } from "../../../playback/publisher/usePublisherPlaybackSync";
import { elapsedSeconds } from "../../../playback/sync/extrapolation";
import { frameDurationFromFps } from "../../../playback/sync/frameMath";
import {
  isJanusPublishingAtom,
  publisherRoomIdAtom,
  streamingStatusAtom,
} from "../../../stores/activityState";
import { atom, sharedStore, useAtomValue } from "../../../stores/sharedStore";
import { playbackStateAtom, reopeningsAtom } from "../../../streaming/store/streamingState";
import { broadcastPlaybackState, desktopFileIdAtom } from "./broadcastPlaybackState";
import { createDesktopNativeController } from "./desktopNativeController";

/** The engine's status lags behind a command; what was applied stands in for it this long. */
const OPTIMISTIC_LOCAL_STATE_MS = 1500;

const isPlayingAtom = atom((get) => get(playbackStateAtom)?.isPlaying === true);

/** While the engine publishes a file, makes it follow the room's record, and tells the room where it stands. */
export function useNativeFilePlaybackSync({ isActive }: { isActive: boolean }): void {
  const roomId = useAtomValue(publisherRoomIdAtom);
  const fileId = useAtomValue(desktopFileIdAtom);
  const reopenings = useAtomValue(reopeningsAtom);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another player starts from the room's current record.
  const player = useMemo(() => createNativeFilePlayer(fileId), [fileId, reopenings]);
  const { ackNow } = usePublisherPlaybackSync({ ...player, roomId, enabled: isActive });

  useEffect(() => sharedStore.sub(isPlayingAtom, ackNow), [ackNow]);
  useEffect(() => {
    if (!isActive || !roomId) return;
    const presentation = new AbortController();
    broadcastPlaybackState(roomId, presentation.signal);
    return () => presentation.abort();
  }, [isActive, roomId]);
}

export function createNativeFilePlayer(fileId: string | null): PublisherPlayer {
  // What is still being carried out when another file is selected, or the presentation ends, stops there.
  const isCurrent = () =>
    sharedStore.get(isJanusPublishingAtom) && sharedStore.get(desktopFileIdAtom) === fileId;
  const engine = createDesktopNativeController({
    getIpc: () => (isCurrent() ? getDesktopBridge()?.streaming : undefined),
  });
  let applied: { isPlaying: boolean; currentTime: number; loop: boolean; at: number } | undefined;
  const playback = () => sharedStore.get(playbackStateAtom) ?? {};
  const getFrameDuration = () =>
    frameDurationFromFps(sharedStore.get(streamingStatusAtom).source?.video?.sourceFps);
  const seekIfGiven = (position: number | null) => (position === null ? undefined : engine.seek(position));
  const controls = {
    setLoop: engine.setLoop,
    seek: engine.seek,
    pauseExactAt: engine.pauseExactAt,
    async play(position: number | null) {
      await seekIfGiven(position);
      await engine.play();
    },
    async pause(position: number | null) {
      await engine.pause();
      await seekIfGiven(position);
    },
  };

  function getLocal() {
    const { duration, isPlaying = false, currentTime = 0, isLooping = false } = playback();
    if (duration === undefined) return null;
    const now = Date.now();
    if (!applied || now - applied.at >= OPTIMISTIC_LOCAL_STATE_MS)
      return { isPlaying, currentTime, loop: isLooping };
    const advanced = applied.isPlaying ? elapsedSeconds(applied.at, now) : 0;
    return { ...applied, currentTime: applied.currentTime + advanced };
  }

  return {
    pipe: "webrtc",
    isForSource: (record) => recordMatchesWebrtcFile(record, fileId),
    frameDuration: getFrameDuration,
    getLocal,
    async apply(diff, record) {
      const before = getLocal();
      const position = await applyPlaybackAction(controls, diff, record, getFrameDuration());
      applied = {
        isPlaying: diff.action === "play" || (diff.action !== "pause" && before?.isPlaying === true),
        currentTime: position ?? before?.currentTime ?? 0,
        loop: record.loop,
        at: Date.now(),
      };
    },
    getReport() {
      const { currentTime, duration = 0 } = playback();
      return { reportedPos: currentTime, duration, durationFinal: duration > 0 };
    },
    periodicAckMs: PERIODIC_ACK_MS,
  };
}
