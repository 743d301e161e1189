import { MixpanelEvent } from "../../../analytics/events";
import { mixpanelService } from "../../../analytics/service";
import { trackPreviewAction } from "../../../analytics/trackPreviewAction";
import { clamp } from "../../../lib/numbers";
import { frameCenterAfter, latestSeekPosition } from "../../../playback/sync/frameMath";
import { filePositions } from "../../../publishing/filePlayer/filePositions";
import { selectedSourceAtom } from "../../../stores/selectedSource";
import { sharedStore } from "../../../stores/sharedStore";
import type { FilmStart } from "../../../streaming/pipelines/pipeline";
import { pickedFileOf, storedPositions } from "./storedPositions";

export const durationOf = ({ duration }: HTMLVideoElement): number =>
  Number.isFinite(duration) ? duration : 0;

const frameMiddle = (video: HTMLVideoElement, frameSeconds: number, steps = 0): number =>
  frameCenterAfter(video.currentTime, steps, 1 / frameSeconds, durationOf(video));

/** A pause alone may leave another frame on the screen than the one at the element's time. */
function pauseOnFrame(video: HTMLVideoElement, frameSeconds: number): void {
  if (video.paused) return;
  video.pause();
  video.currentTime = frameMiddle(video, frameSeconds);
}

/** Stops the preview, and returns how it stands: the room starts on the frame that the presenter sees. */
export function holdPreview(video: HTMLVideoElement | null, frameSeconds: number): FilmStart {
  if (video?.srcObject) return { position: 0 };
  // A protected film has no player here, and another one needs a moment to load.
  const stored = sharedStore.get(selectedSourceAtom)?.damFile;
  if (stored && !video?.readyState) {
    const file = pickedFileOf(sharedStore.get, stored.assetId);
    const position = (file && filePositions.get(file)) ?? storedPositions.get(stored);
    return { position, isLooping: video?.loop };
  }
  if (!video) return { position: 0 };
  pauseOnFrame(video, frameSeconds);
  return { position: video.currentTime, isLooping: video.loop };
}

/** What the playbar does with a file in the preview. */
export const previewTransport = {
  togglePlay(video: HTMLVideoElement, frameSeconds: number): void {
    trackPreviewAction(video.paused ? "play" : "pause", "web", { mediaTime: video.currentTime });
    if (!video.paused) pauseOnFrame(video, frameSeconds);
    else video.play().catch((error: unknown) => console.warn("[PresentPreview] play() failed:", error));
  },

  seek(video: HTMLVideoElement, seconds: number): void {
    trackPreviewAction("seek", "web", { mediaTime: video.currentTime, seekTarget: seconds });
    video.currentTime = clamp(seconds, 0, latestSeekPosition(durationOf(video), !video.paused));
  },

  step(video: HTMLVideoElement, frameSeconds: number, direction: 1 | -1): void {
    mixpanelService.track(
      direction === 1
        ? MixpanelEvent.MeetingRoomFilePreviewSkipForward
        : MixpanelEvent.MeetingRoomFilePreviewSkipBack,
    );
    video.pause();
    video.currentTime = frameMiddle(video, frameSeconds, direction);
  },

  toggleLoop(video: HTMLVideoElement): void {
    video.loop = !video.loop;
    mixpanelService.track(MixpanelEvent.MeetingRoomFilePreviewLoop, { enabled: video.loop });
  },
};
