import type { SelectWindowResult } from "../../../src/shared/desktopApi";
import type { LivePublishEndReason } from "../../analytics/livePublishes";
import { type Atom, sharedStore } from "../../stores/sharedStore";
import type { SourceType } from "../../stores/vocabulary";
import { type OwnPresentation, ownPresentationsAtom } from "../store/liveState";
import type { SelectedSource } from "../store/selectedSource";

export interface SelectionResult {
  success: boolean;
  /** Only for a window or Premiere that the engine refused. */
  reason?: SelectWindowResult["reason"];
  state?: SelectWindowResult["state"];
  /** The pipeline is live, or starting, and shows the new source only in a new presentation. */
  needsRestart?: boolean;
}

export interface StartOptions {
  /** Aborted by a stop. */
  signal: AbortSignal;
  /** A switch starts the presentation again, with a source that it has just selected. */
  isRestart: boolean;
}

/** One way of getting a source to the viewers. At most one is live at a time. */
export interface Pipeline {
  readonly sourceTypes: readonly SourceType[];
  /** It presents, or is about to. */
  readonly isLiveAtom: Atom<boolean>;
  /** Choosing its source while another pipeline is live ends that presentation, and starts none. */
  readonly isStartedByHand?: boolean;
  /**
   * Prepares a source that has just become the selection. `isLive` says that this pipeline shows it at once,
   * `isStarting` that it is about to go live with the previous one.
   */
  select(
    source: SelectedSource,
    context: { previous: SelectedSource | null; isLive: boolean; isStarting: boolean },
  ): Promise<SelectionResult>;
  /** The selection has moved on to another pipeline, or to nothing. */
  release?(): Promise<void>;
  start(source: SelectedSource | null, options: StartOptions): Promise<void>;
  stop(endReason: LivePublishEndReason): Promise<void>;
}

/** The first one also stands in when nothing is selected or live: the engine may hold what the page has lost. */
export type Pipelines = readonly [Pipeline, ...Pipeline[]];

export const pipelineFor = (pipelines: Pipelines, source: SelectedSource | null): Pipeline =>
  pipelines.find(({ sourceTypes }) => source && sourceTypes.includes(source.type)) ?? pipelines[0];

export const livePipeline = (pipelines: Pipelines): OwnPresentation | undefined =>
  [...pipelines, ...sharedStore.get(ownPresentationsAtom)].find(({ isLiveAtom }) =>
    sharedStore.get(isLiveAtom),
  );
