import type { NativeCallResult } from "../../../../src/shared/desktopApi";
import { MixpanelEvent } from "../../../analytics/events";
import { mixpanelService } from "../../../analytics/service";
import { trackPreviewAction } from "../../../analytics/trackPreviewAction";
import { errorMessage } from "../../../lib/errorMessage";
import { sharedStore } from "../../../stores/sharedStore";
import { reportNativeAddonError } from "../../../streaming/reportNativeAddonError";
import { playbackStateAtom } from "../../../streaming/store/streamingState";
import type { PreviewTransport } from "../previewSource";
import { createDesktopNativeController } from "./desktopNativeController";

const controller = createDesktopNativeController();
const playback = () => sharedStore.get(playbackStateAtom) ?? {};

/** Resolves with whether the engine did it. A refusal is reported, not shown: the playbar shows the state. */
async function attempt(
  operation: string,
  call: Promise<NativeCallResult>,
  fallbackText: string,
  context: Record<string, unknown> = {},
): Promise<boolean> {
  const { success, error } = await call.catch((thrown) => ({ success: false, error: errorMessage(thrown) }));
  if (!success) reportNativeAddonError(operation, { error: error || fallbackText }, context);
  return success;
}

async function setFilePaused(paused: boolean): Promise<void> {
  trackPreviewAction(paused ? "pause" : "play", "desktop", { mediaTime: playback().currentTime });
  const { currentTime } = playback();
  const [operation, call] = paused
    ? ["pausePlayback", controller.pause()]
    : ["resumePlayback", controller.play()];
  const isDone = await attempt(operation, call, "Failed to control playback", { paused });
  // The engine has run on while the click travelled.
  if (isDone && paused && currentTime !== undefined) {
    await attempt("seekTo", controller.seek(currentTime), "Failed to seek", { paused, currentTime });
  }
}

function seekFile(timeInSeconds: number): void {
  trackPreviewAction("seek", "desktop", { mediaTime: playback().currentTime, seekTarget: timeInSeconds });
  void attempt("seekTo", controller.seek(timeInSeconds), "Failed to seek", { timeInSeconds });
}

function setFileLoop(loop: boolean): void {
  mixpanelService.track(MixpanelEvent.DesktopLoop, { isLoop: loop });
  void attempt("setLoop", controller.setLoop(loop), "Failed to set loop", { loop });
}

/** The playbar of a real-time file. It acts on this machine only: a live presentation follows its room. */
export const nativeFileTransport: PreviewTransport = {
  togglePlay: () => void setFilePaused(playback().isPlaying === true),
  seek: seekFile,
  toggleLoop: () => setFileLoop(!playback().isLooping),
  stepForward() {
    mixpanelService.track(MixpanelEvent.DesktopForward);
    void attempt("stepForward", controller.step("forward"), "Failed to step forward");
  },
  stepBackward() {
    mixpanelService.track(MixpanelEvent.DesktopBackward);
    void attempt("stepBackward", controller.step("backward"), "Failed to step backward");
  },
};
