import { serverNow } from "../sync/serverClock";
import { elementToAssetTime } from "../sync/timeMapping";
import { DEAD_BAND_SECONDS, isSeekPreferred, SEEK_THRESHOLD_SECONDS } from "./drift/driftRules";
import { rateCostOf } from "./drift/learnedCosts";
import {
  createStallReanchorWatcher,
  progressiveResolveNeedsReanchor,
  type RecordAnchor,
  type StallReanchorWatcher,
} from "./drift/stallReanchor";
import { filePositionOf, reachableEndOf } from "./positions";
import type { RuntimeParts } from "./runtimeParts";

/** Takes the room back to where one player instance is, when the room has run on without it. Positions are file time. */
export class RoomReanchor {
  private readonly stalls: StallReanchorWatcher;

  constructor(private readonly parts: RuntimeParts) {
    const { element, engine, controls, record, isPublisher, isNativeHls } = parts;
    this.stalls = createStallReanchorWatcher(element, {
      record,
      intentPlay: () => engine.state.intent.play,
      actualPos: () => filePositionOf(engine.state, element),
      reachableEnd: () => reachableEndOf(engine.state, element, record()),
      ownAnchor: () => controls.ownAnchor,
      isPublisher,
      minDriftS: () =>
        isSeekPreferred(!isNativeHls(), rateCostOf(element)) ? DEAD_BAND_SECONDS : SEEK_THRESHOLD_SECONDS,
      reanchor: (position) => this.afterStall(position),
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

  /** The player has been re-created for a seek to `position`, for which the segmenter had to work. */
  afterProgressiveSeek(position: number): void {
    const { controls } = this.parts;
    const [channel, record] = [this.parts.channel(), this.parts.record()];
    if (!channel || !record) return;
    if (progressiveResolveNeedsReanchor(record, position, serverNow())) {
      console.debug(`[stall-reanchor] progressive resolve → re-anchor at ${position.toFixed(3)}`);
      this.stalls.noteReanchor(controls.reanchor(channel, position));
    } else {
      this.stalls.armLoad();
    }
  }

  dispose(): void {
    this.stalls.dispose();
  }

  private async afterStall(position: number): Promise<RecordAnchor | null> {
    const { element, client, engine, controls, hasSegmenter } = this.parts;
    const channel = this.parts.channel();
    const anchor = channel && (await controls.reanchor(channel, position));
    if (anchor && hasSegmenter() && engine.state.mode.pipe === "dam-s3-progressive") {
      const playerTime = elementToAssetTime(element, element.currentTime);
      const localPos = playerTime + position - filePositionOf(engine.state, element);
      void channel.progressive(client.roomId, { assetPos: position, localPos });
    }
    return anchor;
  }
}
