import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { streamingLoadingAtom } from "../../stores/activityState";
import { atom, sharedStore } from "../../stores/sharedStore";
import { isLiveAtom } from "../../streaming/store/liveState";
import { isSwitchingAtom } from "../../streaming/store/streamingState";
import { streaming } from "../../streaming/streaming";
import { browserEngine } from "./browserEngine";
import { bufferedEngine } from "./bufferedEngine";
import { detachedEngine } from "./detachedEngine";
import type { PresentEngine } from "./presentEngine";
import { sceneEngine } from "./sceneEngine";
import { screenshareEngine } from "./screenshareEngine";

/** Of several sources that wait, Start takes the first one's. */
export const PRESENT_ENGINES: readonly PresentEngine[] = [
  screenshareEngine,
  detachedEngine,
  browserEngine,
  bufferedEngine,
  sceneEngine,
];

/** The participant presents. A switch passes through a moment in which nothing is live. */
export const isPresentingHereAtom = atom(
  (get) => get(isSwitchingAtom) || PRESENT_ENGINES.some((engine) => get(engine.isLiveAtom)),
);

export const readyEngineAtom = atom((get) => PRESENT_ENGINES.find((engine) => get(engine.isReadyAtom)));

/** Something waits for Start, or is presented. */
export const isSomethingChosenAtom = atom(
  (get) => get(isPresentingHereAtom) || get(readyEngineAtom) !== undefined,
);

/** The capture that waits for Start, and the one that is live. */
export const readyCaptureAtom = atom((get) => findCapture(false)(get));
export const liveCaptureAtom = atom((get) => findCapture(true)(get));

const findCapture = (isLive: boolean) => (get: typeof sharedStore.get) => {
  for (const engine of PRESENT_ENGINES) {
    const row = engine.captureAtom && get(engine.isLiveAtom) === isLive && get(engine.captureAtom);
    if (row) return { engine, row };
  }
  return null;
};

/** Only one source is chosen at a time. */
export function releaseOthers(chosen: PresentEngine): void {
  for (const engine of PRESENT_ENGINES) if (engine !== chosen) engine.release();
}

/** Takes back a capture that waits for Start, or is already on its way to the viewers. */
export function cancelCapture(engine: PresentEngine): void {
  // An engine without a phase of its own starts through the streaming store.
  const phase = engine.busyAtom
    ? sharedStore.get(engine.busyAtom)
    : sharedStore.get(streamingLoadingAtom).direction;
  engine.release();
  if (phase !== "starting" && phase !== "switching") return;
  streaming.stopStreaming().catch((error: unknown) => {
    console.warn("[PresentPanel] The cancelled start left a trace:", error);
  });
}

/** `start` presents a source that was chosen in the middle of a presentation, in place of what is live. */
export async function presentInstead(start: () => Promise<unknown>): Promise<void> {
  mixpanelService.track(MixpanelEvent.MeetingRoomStartPresenting);
  await streaming.replacePresentation(start);
}

/** The Present button. A file starts at the preview's `position`. */
export function togglePresenting(position: number): void {
  if (sharedStore.get(isLiveAtom)) {
    mixpanelService.track(MixpanelEvent.MeetingRoomStopPresenting);
    void streaming.toggleStreaming();
  } else {
    mixpanelService.track(MixpanelEvent.MeetingRoomStartPresenting);
    void sharedStore.get(readyEngineAtom)?.start(position);
  }
}
