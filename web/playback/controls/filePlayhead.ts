import { sharedStore } from "../../stores/sharedStore";
import { mediaPackageQueueAtom } from "../../stores/uploadQueueState";
import { resolvePlaybackDuration } from "../engine/playbackDuration";
import type { DAMClient } from "../sync/damClient";
import { damDisplayTimeAtom, damPlaybackStateAtom } from "../sync/playbackState";
import { elementToAssetTime } from "../sync/timeMapping";

/** An element that has moved further than the clock allows has been sought. */
const ADVANCE_SLACK_SECONDS = 0.5;
const ELEMENT_TRUST_SECONDS = 1;

/** Reads the position and duration of a buffered file for its controls, without rendering. */
export function createFilePlayhead(client: DAMClient, getVideo: () => HTMLVideoElement | null) {
  let reference = { display: Number.NaN, elementTime: 0, atMs: 0 };

  const getState = () => {
    const state = sharedStore.get(damPlaybackStateAtom);
    return state?.roomId === client.roomId ? state : null;
  };

  function getDuration(): number {
    const { damType, assetId, duration } = client.getDAMStreamData();
    return resolvePlaybackDuration({
      damType,
      assetId,
      isVODMode: client.isVODMode,
      serverDuration: duration,
      servedDuration: getState()?.servedDuration,
      videoDuration: getVideo()?.duration ?? 0,
      mpPlaylist: sharedStore.get(mediaPackageQueueAtom),
    });
  }

  /** The engine publishes its display time only a few times a second: in between, the element knows better. */
  function extrapolateDisplayTime(display: number, video: HTMLVideoElement): number {
    const nowMs = performance.now();
    if (display !== reference.display) reference = { display, elementTime: video.currentTime, atMs: nowMs };
    const advance = video.currentTime - reference.elementTime;
    const possible = ((nowMs - reference.atMs) / 1000) * (video.playbackRate || 1) + ADVANCE_SLACK_SECONDS;
    return advance >= 0 && advance <= possible ? display + advance : display;
  }

  function preferElementTime(time: number, video: HTMLVideoElement): number {
    const own = elementToAssetTime(video, video.currentTime);
    return client.isVODMode && Math.abs(own - time) <= ELEMENT_TRUST_SECONDS ? own : time;
  }

  function getCurrentTime(): number {
    const [state, video] = [getState(), getVideo()];
    if (!state) return video?.currentTime ?? 0;
    const display = sharedStore.get(damDisplayTimeAtom);
    const isRunning = state.isPlaying && !state.isSeeking;
    const time =
      isRunning && video ? preferElementTime(extrapolateDisplayTime(display, video), video) : display;
    return Math.min(time, getDuration() || time);
  }

  return { getCurrentTime, getDuration };
}
