import type { StreamingStatus } from "../../src/shared/streamingStatus";
import type { PipelineName } from "../stores/selectedSource";
import { type BufferedDeps, createBufferedPipeline } from "./pipelines/bufferedPipeline";
import { createEnginePipeline, type EngineDeps } from "./pipelines/enginePipeline";
import { createPipelines, type Pipeline } from "./pipelines/pipeline";
import { createScenePipeline } from "./pipelines/scenePipeline";
import { createPublisherSeat, type SeatDeps } from "./seat/publisherSeat";
import { createSourceSelection } from "./selectSource";
import { createSources } from "./sources";
import { createStreamingActions } from "./streamingActions";
import { createModeSwitch, type SwitchModeDeps } from "./switchMode";

export type StreamingDeps = Omit<SeatDeps & EngineDeps & BufferedDeps & SwitchModeDeps, "takeStatus">;

/** These add themselves when a page loads them, from higher floors. */
type LaterPipeline = "browser" | "screenshare" | "detached";

/** Puts the pipelines under one Start, Stop and selection. A new kind of presentation is one more of them. */
export function createStreaming(given: StreamingDeps) {
  const deps = {
    ...given,
    takeStatus: (status: StreamingStatus | null) => sources.takeStatus(status),
  };
  const seat = createPublisherSeat(deps);
  const own: Record<Exclude<PipelineName, LaterPipeline>, Pipeline> = {
    engine: createEnginePipeline(deps, seat),
    buffered: createBufferedPipeline(deps, seat),
    scene: createScenePipeline(deps, seat),
  };
  const pipelines = createPipelines(own);
  const actions = createStreamingActions(deps, pipelines);
  const { dropSelections, ...selection } = createSourceSelection(deps, pipelines, actions);
  const sources = createSources({ ...deps, dropSelections }, pipelines, actions);
  const { readEngineStatus: _read, startUnderWay: _starting, ...operations } = actions;
  return {
    ...operations,
    ...sources,
    ...selection,
    switchMode: createModeSwitch(deps, actions),
    seat,
    /** For a pipeline that is declared on a higher floor. */
    addPipeline: pipelines.add,
    /**
     * Drops the source that waits in this pipeline, or in all others: only one source is chosen at a time.
     */
    release: (name: PipelineName) => pipelines.get(name).release(),
    releaseOthers(chosen: PipelineName): void {
      selection.noteChoice();
      pipelines.releaseOthers(chosen);
    },
  };
}
