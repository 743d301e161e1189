import type { SelectWindowResult } from "../../../src/shared/desktopApi";
import type { LivePublishEndReason } from "../../analytics/mediaAnalytics";
import { isOnAir, type PipelineState, pipelineStatesAtom } from "../../stores/presentation";
import type { PipelineName } from "../../stores/selectedSource";
import { pipelineOf, type SelectedSource } from "../../stores/selectedSource";
import { type Atom, sharedStore } from "../../stores/sharedStore";

export interface SelectionContext {
  previous: SelectedSource | null;
  /** This pipeline shows the source at once. */
  isLive: boolean;
  /** It is about to go live with the previous source. */
  isStarting: boolean;
  /** It is on air already, and goes on at its place. */
  isReopened?: boolean;
  /** Aborted when the presenter has chosen something else before it was opened. */
  signal?: AbortSignal;
}

export interface SelectionResult {
  success: boolean;
  /** As the pipeline completes it. */
  source?: SelectedSource;
  /** Refused, it stays selected: a later start may find it. */
  staysSelected?: boolean;
  /** Only for a window or Premiere that the engine refused. */
  reason?: SelectWindowResult["reason"];
  state?: SelectWindowResult["state"];
  /** The presenter knows why it failed. */
  isExplained?: boolean;
  /** The pipeline is live, or starting, and shows the new source only in a new presentation. */
  needsRestart?: boolean;
}

/** What a preview says of a film that is about to be presented. */
export interface FilmStart {
  /** In seconds. */
  position: number;
  isLooping?: boolean;
}

export interface StartOptions {
  /** Aborted by a stop. */
  signal: AbortSignal;
  /** It takes the place of what is live, with a source that has just been selected. */
  isRestart: boolean;
  /**
   * Opens the source once the seat is taken, for an engine that can't hold it beside what is live. Returns whether that
   * worked, and has told the presenter if not.
   */
  openLate?: () => Promise<boolean>;
  /** If the page's own state doesn't say. */
  film?: FilmStart;
}

/** One way of getting a source to the viewers. At most one is live at a time. */
export interface Pipeline {
  readonly name: PipelineName;
  readonly stateAtom: Atom<PipelineState>;
  /** Prepares a source that has just become the selection. */
  select(source: SelectedSource, context: SelectionContext): Promise<SelectionResult>;
  /** Forgets the source that waits, because another one was chosen. What is live goes on. */
  release(): unknown;
  /**
   * What is live ends as soon as this has its seat, and goes on if the service refuses that. Without a source for a
   * capture that was picked in a meeting: another one can be selected beside it.
   */
  start(source: SelectedSource | null, options: StartOptions): Promise<void>;
  /** Resolves when viewers see the end. The release of the seat may take longer. */
  stop(endReason: LivePublishEndReason): Promise<void>;
}

/**
 * The pipelines of a page. The engine's is also used when nothing is selected: the engine may hold a source
 * that the page has lost.
 */
export function createPipelines(own: { engine: Pipeline } & Partial<Record<PipelineName, Pipeline>>) {
  const { engine } = own;
  const all = new Map<PipelineName, Pipeline>();
  const get = (name: PipelineName): Pipeline => {
    const pipeline = all.get(name);
    if (!pipeline) throw new Error(`This page has not loaded the pipeline "${name}"`);
    return pipeline;
  };
  const add = (pipeline: Pipeline): void => {
    all.set(pipeline.name, pipeline);
    sharedStore.set(pipelineStatesAtom, (states) => new Map(states).set(pipeline.name, pipeline.stateAtom));
  };
  for (const pipeline of Object.values(own)) add(pipeline);
  const onAir = () => [...all.values()].filter(({ stateAtom }) => isOnAir(sharedStore.get(stateAtom)));
  return {
    engine,
    add,
    get,
    for: (source: SelectedSource | null) => (source ? get(pipelineOf(source)) : engine),
    releaseOthers(chosen: PipelineName): void {
      for (const pipeline of all.values()) if (pipeline.name !== chosen) void pipeline.release();
    },
    onAir,
    live: () => onAir()[0],
  };
}

export type Pipelines = ReturnType<typeof createPipelines>;
