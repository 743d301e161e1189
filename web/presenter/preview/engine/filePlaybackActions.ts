import type { NativeCallResult } from "../../../../src/shared/desktopApi";
import { MixpanelEvent } from "../../../analytics/events";
import { mixpanelService } from "../../../analytics/service";
import { trackPreviewAction } from "../../../analytics/trackPreviewAction";
import { errorMessage } from "../../../lib/errorMessage";
import { sharedStore } from "../../../stores/sharedStore";
import { reportNativeAddonError } from "../../../streaming/reportNativeAddonError";
import { playbackStateAtom } from "../../../streaming/store/streamingState";
import { StreamingError, StreamingErrorCode } from "../../../streaming/streamingErrors";
import type { PreviewTransport } from "../previewSource";
import { createDesktopNativeController, NO_BRIDGE_TEXT } from "./desktopNativeController";

const controller = createDesktopNativeController();
const playback = () => sharedStore.get(playbackStateAtom) ?? {};

/** Rejects when the engine refuses, once that is reported. */
async function carryOut(
  operation: string,
  call: Promise<NativeCallResult>,
  fallbackText: string,
  context: Record<string, unknown> = {},
): Promise<void> {
  const { success, error } = await call.catch((thrown) => ({ success: false, error: errorMessage(thrown) }));
  if (success) return;
  const text = error || fallbackText;
  reportNativeAddonError(operation, { error: text }, context);
  throw new StreamingError(text, StreamingErrorCode.INVALID_STATE);
}

function requireEngine(): void {
  if (!controller.ipc) throw new StreamingError(NO_BRIDGE_TEXT, StreamingErrorCode.INITIALIZATION_FAILED);
}

/** The playbar of a real-time file. It acts on this machine only: a live presentation follows its room. */
const filePlaybackActions = {
  async setFilePaused(paused: boolean): Promise<void> {
    const { currentTime } = playback();
    trackPreviewAction(paused ? "pause" : "play", "desktop", { mediaTime: currentTime });
    const [operation, call] = paused
      ? ["pausePlayback", controller.pause()]
      : ["resumePlayback", controller.play()];
    await carryOut(operation, call, "Failed to control playback", { paused });
    if (!paused || currentTime === undefined) return;
    // The engine has run on while the click travelled. It is paused all the same if it doesn't go back.
    const back = carryOut("seekTo", controller.seek(currentTime), "Failed to seek", { paused, currentTime });
    await back.catch(() => {});
  },

  async seekFile(timeInSeconds: number): Promise<void> {
    trackPreviewAction("seek", "desktop", { mediaTime: playback().currentTime, seekTarget: timeInSeconds });
    await carryOut("seekTo", controller.seek(timeInSeconds), "Failed to seek", { timeInSeconds });
  },

  async setFileLoop(loop: boolean): Promise<void> {
    mixpanelService.track(MixpanelEvent.DesktopLoop, { isLoop: loop });
    await carryOut("setLoop", controller.setLoop(loop), "Failed to set loop", { loop });
  },

  async stepForward(): Promise<void> {
    requireEngine();
    mixpanelService.track(MixpanelEvent.DesktopForward);
    await carryOut("stepForward", controller.step("forward"), "Failed to step forward");
  },

  async stepBackward(): Promise<void> {
    requireEngine();
    mixpanelService.track(MixpanelEvent.DesktopBackward);
    await carryOut("stepBackward", controller.step("backward"), "Failed to step backward");
  },
};

export const useFilePlaybackActions = (): typeof filePlaybackActions => filePlaybackActions;

/** A refusal is reported, not shown: the playbar shows the state. */
export function fileTransport(actions: typeof filePlaybackActions): PreviewTransport {
  const ignore = () => {};
  return {
    togglePlay: () => void actions.setFilePaused(playback().isPlaying === true).catch(ignore),
    seek: (time) => void actions.seekFile(time).catch(ignore),
    toggleLoop: () => void actions.setFileLoop(!playback().isLooping).catch(ignore),
    stepForward: () => void actions.stepForward().catch(ignore),
    stepBackward: () => void actions.stepBackward().catch(ignore),
  };
}
