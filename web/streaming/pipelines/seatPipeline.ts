import { heldRoomAtom } from "../../stores/activityState";
import type { PipelineState } from "../../stores/presentation";
import type { PipelineName } from "../../stores/selectedSource";
import { selectedSourceAtom } from "../../stores/selectedSource";
import { type Atom, atom } from "../../stores/sharedStore";
import type { SourceType } from "../../stores/vocabulary";
import { deselectSource } from "../sources";

/** The state of a pipeline that sends nothing itself: it is live while its room is held. */
export const seatPipelineState = (name: PipelineName, sourceType: SourceType): Atom<PipelineState> =>
  atom((get) => {
    if (get(heldRoomAtom)?.pipeline === name) return "live";
    return get(selectedSourceAtom)?.type === sourceType ? "ready" : "idle";
  });

export const forgetSelection = (sourceType: SourceType): void =>
  deselectSource(({ type }) => type === sourceType);
