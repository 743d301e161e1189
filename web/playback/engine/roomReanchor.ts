import { isOnlyViewer } from "../sync/streamViewerCounts";
import { DEAD_BAND_SECONDS, isSeekPreferred, SEEK_THRESHOLD_SECONDS } from "./drift/driftRules";
import { rateCostOf } from "./drift/learnedCosts";
import { createStallReanchorWatcher, type StallReanchorWatcher } from "./drift/stallReanchor";
import { filePositionOf, reachableEndOf } from "./positions";
import type { RuntimeParts } from "./runtimeParts";

/** Takes the room back to where one player instance is, when the room has run on without it. Positions are file time. */
export class RoomReanchor {
  private readonly stalls: StallReanchorWatcher;

  constructor(parts: RuntimeParts) {
    const { element, client, engine, controls, record, channel, isPublisher, isNativeHls } = parts;
    this.stalls = createStallReanchorWatcher(element, {
      record,
      intentPlay: () => engine.state.intent.play,
      actualPos: () => filePositionOf(element),
      reachableEnd: () => reachableEndOf(element, record()),
      ownAnchor: () => controls.ownAnchor,
      isPublisher,
      isOnlyViewer: () => isOnlyViewer(client.roomId),
      minDriftS: () =>
        isSeekPreferred(!isNativeHls(), rateCostOf(element)) ? DEAD_BAND_SECONDS : SEEK_THRESHOLD_SECONDS,
      async reanchor(position) {
        const current = channel();
        return current && controls.reanchor(current, position);
      },
    });
  }

  /** Whether the room may still be taken back, which correcting the player's drift would undo. */
  isPending(): boolean {
    return this.stalls.playPending();
  }

  /** This page has asked the room to play. */
  notePlay(): void {
    this.stalls.armPlay();
  }

  dispose(): void {
    this.stalls.dispose();
  }
}
