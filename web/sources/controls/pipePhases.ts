import { pipelineStatesAtom } from "../../stores/presentation";
import { atom } from "../../stores/sharedStore";
import type { PipePhase } from "./combinePipePhases";

/** What the pipelines themselves are busy with. A start or stop that the store waits for comes on top. */
export const pipePhasesAtom = atom((get): PipePhase[] => [
  ...[...get(pipelineStatesAtom)].map(([pipe, stateAtom]) => {
    const state = get(stateAtom);
    return { pipe, phase: state === "starting" || state === "stopping" ? state : null };
  }),
]);
