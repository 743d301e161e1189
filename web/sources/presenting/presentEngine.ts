import type { Atom } from "../../stores/sharedStore";
import type { LoadingDirection } from "../../ui/presentButtonState";
import type { ReadyItem } from "../rows/readyItem";

/**
 * One way to present from a meeting's page. Its `isLiveAtom` must also be known to the streaming store (a pipeline,
 * or `addOwnPresentation`), because `streaming.stopStreaming` ends whatever is live.
 */
export interface PresentEngine {
  readonly isLiveAtom: Atom<boolean>;
  /** A source waits here for Start. */
  readonly isReadyAtom: Atom<boolean>;
  /** What the Present button says while this engine is busy. */
  readonly busyAtom?: Atom<LoadingDirection | null>;
  /** The captured window or screen that waits or is live: the lists have no row for it. */
  readonly captureAtom?: Atom<ReadyItem | null>;
  /** Presents the source that waits. A file starts at `position`, in seconds. */
  start(position: number): Promise<unknown>;
  /** Forgets the source that waits, because another one was chosen. What is live goes on. */
  release(): void;
}
