import { type BufferedDeps, createBufferedPipeline } from "./pipelines/bufferedPipeline";
import { createEnginePipeline, type EngineDeps } from "./pipelines/enginePipeline";
import type { Pipeline } from "./pipelines/pipeline";
import { createScenePipeline } from "./pipelines/scenePipeline";
import { createPublisherSeat, type SeatDeps } from "./seat/publisherSeat";
import { createSourceSelection } from "./selectSource";
import { createStreamingActions } from "./streamingActions";
import { createModeSwitch, type SwitchModeDeps } from "./switchMode";

export type StreamingDeps = SeatDeps & EngineDeps & BufferedDeps & SwitchModeDeps;

/** Puts the pipelines under one Start, Stop and selection. A new kind of presentation is one more of them. */
export function createStreaming(deps: StreamingDeps) {
  const seat = createPublisherSeat(deps);
  const pipelines: [Pipeline, ...Pipeline[]] = [
    createEnginePipeline(deps, seat),
    createBufferedPipeline(deps, seat),
    createScenePipeline(deps, seat),
  ];
  const actions = createStreamingActions(deps, pipelines);
  const {
    restartStreaming: _restart,
    endWaiting: _end,
    readEngineStatus: _read,
    startingPipeline: _starting,
    ...operations
  } = actions;
  return {
    ...operations,
    selectSource: createSourceSelection(pipelines, actions),
    switchMode: createModeSwitch(deps, actions),
    giveBackSeat: seat.giveBackSeat,
    seat,
    /** For a pipeline that stands on a higher floor. */
    addPipeline: (pipeline: Pipeline) => void pipelines.push(pipeline),
  };
}
