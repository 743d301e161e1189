import { MixpanelEvent } from "../../../analytics/events";
import { mixpanelService } from "../../../analytics/service";
import { trackPreviewAction } from "../../../analytics/trackPreviewAction";
import { errorMessage } from "../../../lib/errorMessage";
import { sharedStore } from "../../../stores/sharedStore";
import { reportNativeAddonError } from "../../../streaming/reportNativeAddonError";
import { playbackStateAtom } from "../../../streaming/store/streamingState";
import { StreamingError, StreamingErrorCode } from "../../../streaming/streamingErrors";
import type { PreviewTransport } from "../previewSource";
import {
  createDesktopNativeController,
  type FileEngine,
  type FileOperation,
  NO_BRIDGE_TEXT,
} from "./desktopNativeController";

const controller = createDesktopNativeController();
const playback = () => sharedStore.get(playbackStateAtom) ?? {};

/** Rejects when the engine refuses, once that is reported. */
async function carryOut<Operation extends FileOperation>(
  operation: Operation,
  given: Parameters<FileEngine[Operation]>,
  fallbackText: string,
  context: Record<string, unknown> = {},
): Promise<void> {
  const { success, error } = await controller
    .invoke(operation, ...given)
    .catch((thrown) => ({ success: false, error: errorMessage(thrown) }));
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
    const operation = paused ? "pausePlayback" : "resumePlayback";
    await carryOut(operation, [], "Failed to control playback", { paused });
    if (!paused || currentTime === undefined) return;
    // The engine has run on while the click travelled. It is paused all the same if it doesn't go back.
    const back = carryOut("seekTo", [currentTime], "Failed to seek", { paused, currentTime });
    await back.catch(() => {});
  },

  async seekFile(timeInSeconds: number): Promise<void> {
    trackPreviewAction("seek", "desktop", { mediaTime: playback().currentTime, seekTarget: timeInSeconds });
    await carryOut("seekTo", [timeInSeconds], "Failed to seek", { timeInSeconds });
  },

  async setFileLoop(loop: boolean): Promise<void> {
    mixpanelService.track(MixpanelEvent.DesktopLoop, { isLoop: loop });
    await carryOut("setLoop", [loop], "Failed to set loop", { loop });
  },

  async stepForward(): Promise<void> {
    requireEngine();
    mixpanelService.track(MixpanelEvent.DesktopForward);
    await carryOut("stepForward", [], "Failed to step forward");
  },

  async stepBackward(): Promise<void> {
    requireEngine();
    mixpanelService.track(MixpanelEvent.DesktopBackward);
    await carryOut("stepBackward", [], "Failed to step backward");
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
