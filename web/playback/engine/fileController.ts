import { pipelineForDamType } from "../../analytics/sourceVocabulary";
import { ReadyState } from "../sync/bufferedRanges";
import { positionFromRecord } from "../sync/extrapolation";
import { withPlaybackAnalytics } from "../sync/playbackAnalytics";
import { recentPressStamp } from "../sync/playbackPress";
import type { FileController } from "./playbackEngine";
import type { RuntimeParts } from "./runtimeParts";

interface FileControllerDeps extends RuntimeParts {
  isDisposed(): boolean;
  isSnapCoverArmed(): boolean;
}

/** What the controls call. They keep it when the runtime is gone: its play and pause then go straight to the room. */
export function createFileController(deps: FileControllerDeps): FileController {
  const { element, client, engine, tracker, record, channel, isDisposed, isNativeHls } = deps;
  let pauseRequest = 0;

  function play(): void {
    if (isDisposed()) {
      void channel()?.control(client.roomId, { action: "play" });
      return;
    }
    engine.controller.play();
    if (!isNativeHls()) return;
    element.play().catch(() => {
      const retry = () => {
        if (!isDisposed() && element.paused && engine.state.intent.play) element.play().catch(() => {});
      };
      if (element.readyState >= ReadyState.FUTURE_DATA) retry();
      else element.addEventListener("canplay", retry, { once: true });
    });
  }

  function pause(): void {
    if (isDisposed()) {
      void channel()?.control(client.roomId, { action: "pause" });
    } else if (engine.state.pressHold) {
      // The element may be about to present one more frame, which the tracker has to see first.
      cancelAnimationFrame(pauseRequest);
      pauseRequest = requestAnimationFrame(engine.controller.pause);
    } else {
      engine.controller.pause();
    }
  }

  function pressHold(): boolean {
    const stamp = recentPressStamp();
    if (isDisposed() || isNativeHls() || stamp === null) return false;
    if (!engine.controller.pressHold()) return false;
    const coveredAt = deps.isSnapCoverArmed() ? performance.now() : null;
    tracker.noteHeldPress(stamp, element, { coveredAt });
    return true;
  }

  return withPlaybackAnalytics({ ...engine.controller, play, pause, pressHold }, () => ({
    pipeline: pipelineForDamType(client.getDAMStreamData().damType),
    roomId: client.roomId,
    mediaTime: positionFromRecord(record(), client).position,
  }));
}
