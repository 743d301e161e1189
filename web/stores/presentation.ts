import { streamNameFromFile } from "../lib/fileNames";
import {
  heldRoomAtom,
  isGatewayAwaitedAtom,
  isJanusPublishingAtom,
  isStartPendingAtom,
  type PresentationWork,
  streamingLoadingDirectionAtom,
} from "./activityState";
import {
  ownBufferedScreenshareActiveAtom,
  ownBufferedScreenshareRoomIdAtom,
  ownPresentationAtom,
} from "./meetingRoomState";
import { type PipelineName, selectedSourceAtom } from "./selectedSource";
import { type Atom, atom } from "./sharedStore";

/** "ready" has a source that waits for Start. Only some pipelines tell that they start or stop: `workAtom` always does. */
export type PipelineState = "idle" | "ready" | "starting" | "live" | "stopping";

/** Of each pipeline that this page has loaded. Written by `streaming.addPipeline`. */
export const pipelineStatesAtom = atom<ReadonlyMap<PipelineName, Atom<PipelineState>>>(new Map());

/** It presents, is about to, or still has to give its seat back. */
export const isOnAir = (state: PipelineState): boolean => state !== "idle" && state !== "ready";

/** What this page presents. No feature keeps a flag of its own: the questions below are derived from this. */
export type Presentation =
  | { phase: "idle" }
  | {
      phase: "starting" | "live" | "switching" | "stopping";
      /** Null before a start has taken its source, and between the two presentations of a switch. */
      pipeline: PipelineName | null;
      /** Viewers can see it. */
      isSeen: boolean;
      /** Viewers get it now: the engine sends, and has its gateway. A short outage leaves it seen. */
      isReceived: boolean;
    };

const IDLE: Presentation = { phase: "idle" };

/** The engine takes some seconds to notice that its stream is no longer received. */
const isEngineReceivedAtom = atom((get) => get(isJanusPublishingAtom) && !get(isGatewayAwaitedAtom));

export const presentationAtom = atom((get): Presentation => {
  const direction = get(streamingLoadingDirectionAtom);
  for (const [pipeline, stateAtom] of get(pipelineStatesAtom)) {
    const state = get(stateAtom);
    if (!isOnAir(state)) continue;
    const isSeen = state !== "starting";
    const isReceived = pipeline === "engine" ? get(isEngineReceivedAtom) : isSeen;
    return { phase: phaseOf(state, direction), pipeline, isSeen, isReceived };
  }
  // The page learns that its user still presents before it has loaded the pipeline that could end it.
  const held: (PipelineName | undefined)[] = [
    get(heldRoomAtom)?.pipeline,
    get(ownBufferedScreenshareActiveAtom) ? "detached" : undefined,
  ];
  const pipeline = held.find((name) => name && !get(pipelineStatesAtom).has(name));
  if (pipeline) return { phase: phaseOf("live", direction), pipeline, isSeen: true, isReceived: true };
  return direction ? { phase: direction, pipeline: null, isSeen: false, isReceived: false } : IDLE;
});

/** Some pipelines also start and stop by themselves. */
const phaseOf = (state: PipelineState, direction: PresentationWork["phase"] | null) =>
  direction ?? (state === "starting" || state === "stopping" ? state : "live");

/** What viewers see; null also for a capture that was picked in a meeting, and never selected. */
export const presentedSourceAtom = atom((get) => get(heldRoomAtom)?.source ?? null);

/** Whether viewers see a stored file, from whichever page of its presenter. */
export const isFileOnAirAtom = atom((get) => {
  const held = get(heldRoomAtom);
  const files = [held?.source?.damFile, held?.former?.damFile, get(ownPresentationAtom)];
  const onAir = files.map((file) => file?.assetId && streamNameFromFile(file.assetId));
  return (assetId: string) => onAir.includes(streamNameFromFile(assetId));
});

/** What the console is about: what viewers see, else what the next start takes. */
export const shownSourceAtom = atom((get) => get(presentedSourceAtom) ?? get(selectedSourceAtom));

/** Something else is on its way to the viewers, in place of what they see. Stop ends both. */
export const isSwitchingAtomRead = atom((get) => get(presentationAtom).phase === "switching");

/** A pipeline presents, or is about to: Stop ends it, and so would a reload. */
export const isPresentingAtom = atom((get) => {
  const presentation = get(presentationAtom);
  return get(isSwitchingAtomRead) || (presentation.phase !== "idle" && presentation.pipeline !== null);
});

/** What is chosen now goes live at once, in place of what is presented. After the press of Stop it does not. */
export const isReplaceableAtom = atom(
  (get) => get(isPresentingAtom) && get(presentationAtom).phase !== "stopping",
);

/**
 * What is picked now goes live without a press of Start. A start that still waits for its seat would otherwise show the
 * source that it began with.
 */
export const isPickLiveAtom = atom(
  (get) => get(isReplaceableAtom) || get(presentationAtom).phase === "starting",
);

/** After the press of Stop, what is chosen waits until all has ended. */
export const isNothingEndingAtom = atom((get) => get(presentationAtom).phase !== "stopping");

/** Viewers see something. A switch passes through a moment in which they don't, and counts too. */
export const isPresentationShownAtom = atom((get) => {
  const presentation = get(presentationAtom);
  return get(isSwitchingAtomRead) || (presentation.phase !== "idle" && presentation.isSeen);
});

/** From the press of Start until all has ended. */
export const isPresentationUnderWayAtom = atom(
  (get) => get(isStartPendingAtom) || get(presentationAtom).phase !== "idle",
);

/** The room of this page's presentation, or of the screen that another window of its meeting shares. */
export const presentedRoomIdAtom = atom(
  (get) => get(heldRoomAtom)?.roomId ?? get(ownBufferedScreenshareRoomIdAtom),
);
