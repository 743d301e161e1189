import "../../publishing/realTime/webPublisherController";
import "../../publishing/whip/screensharePublisher";
import { MixpanelEvent } from "../../analytics/events";
import type { LivePublishEndReason } from "../../analytics/mediaAnalytics";
import { mixpanelService } from "../../analytics/service";
import {
  isPresentationUnderWayAtom,
  isPresentingAtom,
  pipelineStatesAtom,
  presentationAtom,
} from "../../stores/presentation";
import type { PipelineName } from "../../stores/selectedSource";
import { atom, type Getter, sharedStore } from "../../stores/sharedStore";
import type { FilmStart } from "../../streaming/pipelines/pipeline";
import { realTimeObstacleAtom, selectionObstacleAtom } from "../../streaming/protectionBlock";
import { streaming } from "../../streaming/streaming";
import type { StartRequest } from "../../streaming/streamingActions";
import { CAPTURE_ROWS, type PanelPipeline } from "./captureRows";
import { isSelectionPlayableAtom } from "./selectedUpload";

const PANEL_PIPELINES = Object.keys(CAPTURE_ROWS) as PanelPipeline[];

const stateOf = (get: Getter, name: PipelineName) => {
  const stateAtom = get(pipelineStatesAtom).get(name);
  return stateAtom ? get(stateAtom) : "idle";
};

const chosenPipelineAtom = atom((get) =>
  PANEL_PIPELINES.find(
    (name) => stateOf(get, name) === "ready" && (name !== "buffered" || get(isSelectionPlayableAtom)),
  ),
);

/** Why the protection that was switched on since keeps it from starting. */
function obstacleOf(get: Getter, pipeline: PanelPipeline): string | undefined {
  switch (pipeline) {
    case "browser":
      return get(realTimeObstacleAtom);
    case "buffered":
    case "scene":
      return get(selectionObstacleAtom);
    case "screenshare":
    case "detached":
      return undefined;
  }
}

/** What Start presents. */
export const readyPipelineAtom = atom((get) => {
  const pipeline = get(chosenPipelineAtom);
  return pipeline && !obstacleOf(get, pipeline) ? pipeline : undefined;
});

/** Something waits for Start, or is on its way to the viewers. */
export const isSomethingChosenAtom = atom(
  (get) => get(isPresentationUnderWayAtom) || get(chosenPipelineAtom) !== undefined,
);

function findCapture(get: Getter, isShown: boolean) {
  for (const pipeline of PANEL_PIPELINES) {
    const state = stateOf(get, pipeline);
    const rowAtom = CAPTURE_ROWS[pipeline];
    const row = rowAtom && (state === "live" || state === "stopping") === isShown && get(rowAtom);
    if (row) return { pipeline, row: isShown ? row : { ...row, disabledReason: obstacleOf(get, pipeline) } };
  }
  return null;
}

/** The capture that waits for Start or is on its way to the viewers, and the one that they see. */
export const readyCaptureAtom = atom((get) => findCapture(get, false));
export const liveCaptureAtom = atom((get) => findCapture(get, true));

/** Takes back a capture that waits for Start, or is already on its way to the viewers. */
export function cancelCapture(pipeline: PipelineName): void {
  const { phase } = sharedStore.get(presentationAtom);
  void streaming.release(pipeline);
  if (phase !== "starting" && phase !== "switching") return;
  const ended = phase === "switching" ? streaming.takeBack() : streaming.stopStreaming();
  ended.catch((error: unknown) => {
    console.warn("[PresentPanel] The cancelled start left a trace:", error);
  });
}

/** For a switch to a captured window or screen, which takes the place of `ended`. */
export const appShareFailure = (ended = "presenting") =>
  ["Could not switch to app share", `Please try again or stop ${ended} first.`] as const;

/** Presents what was chosen there in the middle of a presentation, in place of what is live. */
export async function presentInstead(
  pipeline: PipelineName,
  failureTexts?: StartRequest["failureTexts"],
): Promise<void> {
  await streaming.replacePresentation({ pipeline, failureTexts }).catch((error: unknown) => {
    console.warn("[PresentPanel] What was chosen could not be presented:", error);
  });
}

/** Takes a live capture off the air. Without a reason the presenter did, who then hears of a failure. */
export async function stopBufferedShare(reason?: LivePublishEndReason): Promise<void> {
  if (!sharedStore.get(liveCaptureAtom)) return;
  await (reason ? streaming.stopStreaming(reason) : streaming.toggleStreaming());
}

/** The Present button. A film starts as its preview stands. */
export function togglePresenting(film: FilmStart): void {
  if (sharedStore.get(isPresentingAtom)) {
    mixpanelService.track(MixpanelEvent.MeetingRoomStopPresenting);
    void streaming.toggleStreaming();
    return;
  }
  const pipeline = sharedStore.get(readyPipelineAtom);
  mixpanelService.track(MixpanelEvent.MeetingRoomStartPresenting);
  if (pipeline) void streaming.toggleStreaming({ pipeline, film });
}
