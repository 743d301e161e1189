import { isReplacingCaptureAtom } from "../../publishing/whip/screenshareState";
import { streamingLoadingDirectionAtom } from "../../stores/activityState";
import { pipelineStatesAtom } from "../../stores/presentation";
import { atom } from "../../stores/sharedStore";
import type { PipePhase } from "./combinePipePhases";

/** What the pipelines themselves are busy with. A start or stop that the store waits for comes on top. */
export const pipePhasesAtom = atom((get): PipePhase[] => {
  // After the press of Stop, what was on its way is only called off.
  const isStopped = get(streamingLoadingDirectionAtom) === "stopping";
  const replacement: PipePhase = { pipe: "switch", phase: get(isReplacingCaptureAtom) ? "switching" : null };
  const phases = [...get(pipelineStatesAtom)].map(([pipe, stateAtom]): PipePhase => {
    const state = get(stateAtom);
    if (state !== "starting" && state !== "stopping") return { pipe, phase: null };
    return { pipe, phase: isStopped ? "stopping" : state };
  });
  return [replacement, ...phases];
});
