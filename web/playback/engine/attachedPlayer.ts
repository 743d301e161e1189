import type Hls from "hls.js";
import { combineEnds } from "../../lib/combineEnds";
import { listen } from "../../lib/listen";
import { isPositiveNumber } from "../../lib/numbers";
import type { PlaybackRecord } from "../../realtime/events/playback";
import { DamType } from "../../stores/vocabulary";
import { watchPausedFrame } from "../sync/pause/watchPausedFrame";
import { onPlaybackPress } from "../sync/playbackPress";
import { recordPositionAt } from "../sync/playbackRecord";
import { createHlsLibraryAdapter } from "../sync/playerAdapter";
import { serverNow } from "../sync/serverClock";
import { pauseMedia } from "../sync/systemPause";
import { getMediaOffset } from "../sync/timeMapping";
import { backfillChannelDuration } from "./backfillChannelDuration";
import { EndLatch, endAtServedDuration, hasLeftEnd } from "./endLatch";
import type { FrameStallWatch } from "./frameStallWatch";
import { expectedPlayerPosition, filePositionOf } from "./positions";
import { RoomReanchor } from "./roomReanchor";
import type { RuntimeParts } from "./runtimeParts";

/** One player instance on the runtime's element, until the next one replaces it. */
export class AttachedPlayer {
  readonly reanchor: RoomReanchor;
  /** The length of a MediaPackage channel's complete playlist, which its element may overrun. */
  servedDuration: number | undefined;

  constructor(
    private readonly parts: RuntimeParts,
    private readonly frameStalls: FrameStallWatch,
    /** Null when the element plays the file by itself. */
    private readonly hls: Hls | null,
  ) {
    this.reanchor = new RoomReanchor(parts);
  }

  /**
   * Begins to follow the player. `isNew` is false when its hls.js instance was attached before. Returns the function
   * that ends it.
   */
  attach(isNew: boolean): () => void {
    const { element, client, tracker } = this.parts;
    const backfill = new AbortController();
    this.frameStalls.noteEnd(false);
    void backfillChannelDuration(client, backfill.signal);
    return combineEnds(
      tracker.attach(element),
      this.holdPausedFrame(),
      onPlaybackPress((stamp) => tracker.notePress(stamp, element)),
      () => this.reanchor.dispose(),
      this.followPlaylist(isNew),
      this.endAtServedDuration(),
      () => backfill.abort(),
    );
  }

  private holdPausedFrame(): () => void {
    const { element, engine, controls, tracker } = this.parts;
    return watchPausedFrame(element, {
      frameDuration: () => tracker.frameDuration(),
      expectedPosition: () => {
        // The record lags behind a control that it has not answered yet.
        const record = controls.controlInFlight() ? null : this.parts.record();
        const now = serverNow();
        // A player may go round before its record does, and has then not lost the seek before that.
        if (record && isAboutToGoRound(record, now)) return null;
        return expectedPlayerPosition(engine.state, record, now, getMediaOffset(element));
      },
    });
  }

  private followPlaylist(isNew: boolean): () => void {
    const { hls } = this;
    const { element, engine } = this.parts;
    const adapter = createHlsLibraryAdapter(element);
    adapter.attachHls(hls);
    adapter.subscribe(
      (event) =>
        event.type === "level" ? this.onLevel(event.live, event.levelDuration) : engine.onFragBuffered(),
      ["level", "fragment"],
    );
    // A complete playlist is loaded only once, and a new instance may have been quicker than this.
    const loaded = isNew ? hls?.latestLevelDetails : null;
    if (loaded) this.onLevel(loaded.live, loaded.totalduration);
    return adapter.dispose;
  }

  private onLevel(live: boolean, elementDuration: number): void {
    const { client, engine } = this.parts;
    const isChannel = client.getDAMStreamData().damType === DamType.MEDIAPACKAGE;
    if (isChannel && !live && elementDuration > 0) this.servedDuration ??= elementDuration;
    engine.onLevelLoaded({ live, elementDuration });
  }

  private endAtServedDuration(): () => void {
    const { frameStalls } = this;
    const { element, engine } = this.parts;
    const latch = new EndLatch();
    return listen(element, {
      timeupdate: () => {
        const { servedDuration } = this;
        if (servedDuration === undefined) return;
        if (!latch.observe(endAtServedDuration(filePositionOf(element), servedDuration))) return;
        latch.consume();
        pauseMedia(element);
        engine.dispatch({ t: "end" });
        if (!engine.state.intent.loop) frameStalls.noteEnd(true);
      },
      play: () => frameStalls.noteEnd(false),
    });
  }
}

const isAboutToGoRound = (record: PlaybackRecord, now: number): boolean =>
  record.loop &&
  record.state === "playing" &&
  isPositiveNumber(record.duration) &&
  !hasLeftEnd(recordPositionAt(record, now), record.duration);
