import type Hls from "hls.js";
import { pipelineForDamType } from "../../analytics/sourceVocabulary";
import { listen } from "../../lib/listen";
import type { PlaybackRecord } from "../../realtime/events/playback";
import { publisherRoomIdAtom } from "../../stores/activityState";
import { ownPresentingRoomIdAtom } from "../../stores/meetingRoomState";
import type { ProgressiveSeek } from "../../stores/progressiveSeek";
import { sharedStore } from "../../stores/sharedStore";
import { onUploadComplete } from "../../stores/uploadComplete";
import { DamType, PlaybackCommand } from "../../stores/vocabulary";
import { isDrivenByNativeFairplay } from "../player/fairplay/webkitElement";
import { isBufferedAt, lacksSource, ReadyState } from "../sync/bufferedRanges";
import type { DAMClient } from "../sync/damClient";
import { driftCorrectionCount } from "../sync/driftStats";
import { positionFromRecord } from "../sync/extrapolation";
import { PausePositionTracker } from "../sync/pause/pausePositionTracker";
import { watchPausedFrame } from "../sync/pause/watchPausedFrame";
import { withPlaybackAnalytics } from "../sync/playbackAnalytics";
import { installPressTracking, onPlaybackPress, recentPressStamp } from "../sync/playbackPress";
import { isRecordForPlayerAsset, recordPositionAt } from "../sync/playbackRecord";
import type { PlaybackRecordChannel } from "../sync/playbackRecordChannel";
import { createHlsLibraryAdapter } from "../sync/playerAdapter";
import { serverNow } from "../sync/serverClock";
import { pauseMedia } from "../sync/systemPause";
import {
  assetToElementTime,
  declaredFrameRate,
  elementDurationInAssetTime,
  elementToAssetTime,
  getMediaOffset,
} from "../sync/timeMapping";
import { backfillChannelDuration } from "./backfillChannelDuration";
import { DEAD_BAND_SECONDS, isSeekPreferred, isShortFilm, SEEK_THRESHOLD_SECONDS } from "./drift/driftRules";
import { rateCostOf } from "./drift/learnedCosts";
import {
  createStallReanchorWatcher,
  progressiveResolveNeedsReanchor,
  type RecordAnchor,
  type StallReanchorWatcher,
} from "./drift/stallReanchor";
import { EndLatch, endAtServedDuration, isAtServedEnd } from "./endLatch";
import { FrameStallWatch } from "./frameStallWatch";
import { type FileController, PlaybackEngine, type PlaybackEngineDeps } from "./playbackEngine";
import { PlaybackStatusPublisher } from "./playbackStatus";
import type { PlaybackTelemetrySource } from "./playbackTelemetry";
import { PlaybarClock } from "./playbarTime";
import { expectedPlayerPosition, filePositionOf, reachableEndOf } from "./positions";
import { RecordEchoFeed } from "./recordEchoFeed";
import { buildHydrateSnapshot } from "./reducer/applyHydrate";
import { type ControlEffect, type EngineSeek, fileToPlayerTime, playbackView } from "./reducer/engineState";
import { restOnAnchor } from "./restOnAnchor";
import { SentControls } from "./sentControls";

/** What the player lends the runtime. */
export interface DamRuntimeOptions {
  /** Present only on the page that is still uploading the file. */
  progressiveSeek?: ProgressiveSeek | null;
  recreateHls: PlaybackEngineDeps["recreateHls"];
  /** The asset that the player has loaded, which lags behind the client's during a source change. */
  playerAssetId(): string | undefined;
  isSnapCoverArmed(element: HTMLVideoElement): boolean;
}

export interface DamLiveRuntimeDeps {
  options(): DamRuntimeOptions;
  hls(): Hls | null;
  isNativeHls(): boolean;
}

/** The room's record, provided that it is for the client's file. */
export function recordForClient(
  channel: PlaybackRecordChannel | null,
  client: DAMClient,
): PlaybackRecord | null {
  const record = channel?.get(client.roomId);
  return record && isRecordForPlayerAsset(record, client) ? record : null;
}

/**
 * Keeps one element in step with its room. It has three lifetimes: its own, that of the connection
 * (`connect`), and that of each player instance on the element (`attachPlayer`).
 */
export class DamLiveRuntime {
  readonly controller: FileController;
  private readonly engine: PlaybackEngine;
  private readonly tracker = new PausePositionTracker();
  private readonly controls: SentControls;
  private readonly feed: RecordEchoFeed;
  private readonly rest: ReturnType<typeof restOnAnchor>;
  private readonly status: PlaybackStatusPublisher;
  private readonly stalls: FrameStallWatch;
  private readonly playbarClock = new PlaybarClock();
  private readonly stopListening: () => void;

  private channel: PlaybackRecordChannel | null = null;
  private stallWatcher: StallReanchorWatcher | null = null;
  private attachedHls: Hls | null = null;
  /** The length of a MediaPackage channel's complete playlist, which its element may overrun. */
  private servedDuration: number | undefined;
  private lastSeek: EngineSeek = { kind: "none" };
  private hasSource = false;
  /** A reload, as after a network error, has taken the element's frame away. */
  private isEmptied = false;
  private pauseRequest = 0;
  private isDisposed = false;

  constructor(
    private readonly element: HTMLVideoElement,
    readonly client: DAMClient,
    private readonly deps: DamLiveRuntimeDeps,
  ) {
    const { tracker } = this;
    const engine = this.createEngine();
    const controls = new SentControls(client.roomId, (isDone) => {
      // The engine has acted already, and no record will come to correct it.
      if (!isDone && !controls.controlInFlight()) this.feed.onRecord(null);
      this.afterChange();
    });
    const follower = { element, engine, controls, tracker, record: () => this.record() };
    this.engine = engine;
    this.controls = controls;
    this.feed = new RecordEchoFeed({
      ...follower,
      atEnd: () =>
        isAtServedEnd({ currentTime: this.playerTime(), ended: element.ended }, this.servedDuration),
      hasSegmenter: () => this.segmenter() !== null,
    });
    this.rest = restOnAnchor(follower);
    this.stalls = new FrameStallWatch(element, {
      roomPlays: () => positionFromRecord(this.record(), client).playing,
      isExempt: () =>
        isDrivenByNativeFairplay(element) && client.getDAMStreamData().damType === DamType.LOCAL,
      onChange: () => this.status.publish(),
    });
    this.status = new PlaybackStatusPublisher(client.roomId, () => ({
      view: playbackView(engine.state),
      elementLoading: element.seeking || this.isEmptied,
      areFramesStalled: this.stalls.isStalled,
      needsGesture: engine.needsGesture,
      isNativeHls: deps.isNativeHls(),
      playerAssetId: deps.options().playerAssetId(),
      displayTime: this.playbarClock.read({
        state: engine.state,
        player: { currentTime: this.playerTime(), duration: elementDurationInAssetTime(element) },
        roomPosition: this.roomPosition(),
        isStalled: this.stalls.isStalled,
      }),
      servedDuration: this.servedDuration,
      record: this.record(),
    }));
    this.controller = this.createController();

    engine.subscribe(() => this.afterChange());
    const publish = () => this.status.publish();
    const noteEmptied = (isEmptied: boolean) => () => {
      this.isEmptied = isEmptied;
      publish();
    };
    const stops = [
      listen(element, {
        seeking: publish,
        seeked: publish,
        emptied: noteEmptied(true),
        loadeddata: noteEmptied(false),
        canplay: noteEmptied(false),
      }),
      listen(element, { loadeddata: () => this.stalls.start() }),
      onUploadComplete((assetId) => this.onUploadComplete(assetId)),
    ];
    this.stopListening = () => {
      for (const stop of stops) stop();
    };
    client.on("streamUpdated", this.onStreamUpdated);
    installPressTracking(document);
  }

  /** Follows the room's record on this channel. Returns the function that stops it. */
  connect(channel: PlaybackRecordChannel): () => void {
    this.channel = channel;
    this.onRecord(null);
    return channel.store(this.client.roomId).subscribe(
      ({ previous }) => this.onRecord(previous),
      () => this.afterChange(),
    );
  }

  /** Starts the engine on the client's current file. Call it once for each asset and manifest URL. */
  hydrate(): void {
    // After a source change, what the element has loaded is the previous file.
    const isPlayerReady = !this.hasSource && this.element.readyState >= ReadyState.METADATA;
    this.hasSource = true;
    this.stalls.stop();
    this.playbarClock.reset();
    if (isPlayerReady) this.stalls.start();
    const snapshot = buildHydrateSnapshot(this.client, isPlayerReady, this.record());
    // A screenshare has no position to wait for: any playlist will do.
    const isScreenshare = this.client.getDAMStreamData().damType === DamType.MEDIAMTX;
    this.engine.dispatch({
      t: "hydrate",
      snapshot: isScreenshare ? { ...snapshot, videoTime: 0 } : snapshot,
    });
  }

  /** Wires the current player instance. Returns the function that unwires it. */
  attachPlayer(): () => void {
    const { element, client, engine, tracker } = this;
    const backfill = new AbortController();
    const stallWatcher = this.createStallWatcher();
    this.stallWatcher = stallWatcher;
    this.servedDuration = undefined;
    this.stalls.noteEnd(false);
    const stops = [
      tracker.attach(element),
      watchPausedFrame(element, {
        frameDuration: () => tracker.frameDuration(),
        expectedPosition: () => {
          // The record lags behind a control that it has not answered yet.
          const record = this.controls.controlInFlight() ? null : this.record();
          return expectedPlayerPosition(engine.state, record, serverNow(), getMediaOffset(element));
        },
      }),
      onPlaybackPress((stamp) => tracker.notePress(stamp, element)),
      stallWatcher.dispose,
      this.followPlaylist(),
      this.endAtServedDuration(),
      () => backfill.abort(),
    ];
    void backfillChannelDuration(client, backfill.signal);
    this.onRecord(null);
    return () => {
      this.stallWatcher = null;
      for (const stop of stops) stop();
    };
  }

  /** Where the player's playlist holds the latest seek into a growing file. */
  seekPositionInPlaylist(): number | undefined {
    return this.engine.state.anchor.progressive?.localPos;
  }

  /** Where a player has to start, if not at the room's position. In file time. */
  awaitedStart(): number | undefined {
    const { seek } = this.engine.state;
    if (seek.kind === "none") return undefined;
    // The room hasn't confirmed this page's own seek yet, or has begun a short film while it was loading.
    const isAhead = this.controls.controlInFlight();
    const isLate = seek.kind === "manifest-wait" && isShortFilm(this.client.getDuration());
    return isAhead || isLate ? seek.target : undefined;
  }

  /** Until the returned function is called, the element's play and pause events are not taken for the viewer's. */
  ignoreElementEvents(): () => void {
    return this.engine.ignoreElementEvents();
  }

  telemetrySource(channel: PlaybackRecordChannel): PlaybackTelemetrySource {
    const { element, client } = this;
    return {
      pipeline: pipelineForDamType(client.getDAMStreamData().damType),
      store: channel.store(client.roomId),
      shown: () =>
        element.readyState < ReadyState.CURRENT_DATA
          ? null
          : { pos: this.filePosition(), fps: declaredFrameRate(element) },
      corrections: () => driftCorrectionCount(element),
      rate: () => element.playbackRate,
    };
  }

  dispose(): void {
    this.isDisposed = true;
    this.client.off("streamUpdated", this.onStreamUpdated);
    this.stopListening();
    this.stalls.stop();
    this.feed.dispose();
    this.rest.dispose();
    this.engine.dispose();
    this.status.dispose();
  }

  private record(): PlaybackRecord | null {
    return recordForClient(this.channel, this.client);
  }

  private roomPosition(): number {
    return positionFromRecord(this.record(), this.client).position;
  }

  private playerTime(): number {
    return elementToAssetTime(this.element, this.element.currentTime);
  }

  private filePosition(): number {
    return filePositionOf(this.engine.state, this.element);
  }

  private segmenter(): ProgressiveSeek | null {
    return this.deps.options().progressiveSeek ?? null;
  }

  private isPublisher(): boolean {
    return [publisherRoomIdAtom, ownPresentingRoomIdAtom].some(
      (atom) => sharedStore.get(atom) === this.client.roomId,
    );
  }

  private createEngine(): PlaybackEngine {
    const { element, client, deps, tracker } = this;
    return new PlaybackEngine(element, client, {
      isNativeHls: deps.isNativeHls,
      startLoad: (position) => deps.hls()?.startLoad(position),
      recreateHls: (...args) => deps.options().recreateHls(...args),
      segmenter: () => this.segmenter(),
      recordControl: (effect) => this.recordControl(effect),
      sendProgressive: (fileTime, localPos) => void this.sendProgressive(fileTime, localPos),
      onProgressiveResolved: (seekTime) => {
        if (this.segmenter()) this.reanchorAfterProgressiveSeek(seekTime);
      },
      isPublisher: () => this.isPublisher(),
      recordSealed: () => this.record()?.sealed ?? false,
      pausePosition: () =>
        lacksSource(element)
          ? fileToPlayerTime(this.engine.state, this.roomPosition(), getMediaOffset(element))
          : (tracker.pressPosition(recentPressStamp()) ??
            tracker.pausePositionAt(performance.now(), element)),
      holdDriftCorrection: () => this.stallWatcher?.playPending() ?? false,
      onNeedsGestureChange: () => this.status.publish(),
    });
  }

  // ---- from the room

  private onRecord(previous: PlaybackRecord | null): void {
    if (this.record()?.sealed && !previous?.sealed) this.engine.recheckSeal();
    this.feed.onRecord(previous);
    this.afterChange();
  }

  /** Runs after every change of the engine, the record or the controls in flight. */
  private afterChange(): void {
    if (this.isDisposed) return;
    const { seek } = this.engine.state;
    if (this.lastSeek.kind === "progressive" && seek.kind === "none") {
      this.controls.noteSelfAnchor(this.lastSeek.target);
    }
    this.lastSeek = seek;
    this.feed.catchUp();
    this.rest.check();
    this.status.publish();
  }

  /** The presenter has reported where its playlist of a growing file holds the room's seek. */
  private readonly onStreamUpdated = ({ fullUpdate }: { fullUpdate: boolean }): void => {
    const { element } = this;
    const { action, videoTime, localPlaylistPosition } = this.client.getDAMStreamData();
    const record = this.record();
    if (!fullUpdate || !record || this.engine.state.mode.pipe !== "dam-s3-progressive") return;
    if (action !== PlaybackCommand.SEEK || localPlaylistPosition === undefined) return;
    const position = videoTime ?? recordPositionAt(record, serverNow());
    this.feed.feedSeek(record, position, {
      localPlaylistPosition,
      pauseAfterSeek: record.state !== "playing",
      elementTime: this.playerTime(),
      buffered: isBufferedAt(element, assetToElementTime(element, position)),
    });
  };

  // ---- from the player

  /** This page has uploaded the file; an encrypted copy of it may still be growing. */
  private onUploadComplete(uploadedAssetId: string): void {
    const { assetId, drmConfig } = this.client.getDAMStreamData();
    if (!drmConfig && assetId === uploadedAssetId) this.engine.noteUploadComplete();
  }

  private followPlaylist(): () => void {
    const hls = this.deps.hls();
    const adapter = createHlsLibraryAdapter(this.element);
    const onLevel = (live: boolean, elementDuration: number) => {
      const isChannel = this.client.getDAMStreamData().damType === DamType.MEDIAPACKAGE;
      if (isChannel && !live && elementDuration > 0) this.servedDuration ??= elementDuration;
      this.engine.onLevelLoaded({ live, elementDuration });
    };
    adapter.attachHls(hls);
    adapter.subscribe(
      (event) =>
        event.type === "level" ? onLevel(event.live, event.levelDuration) : this.engine.onFragBuffered(),
      ["level", "fragment"],
    );
    // A complete playlist is loaded only once, and a new instance may have been quicker than this.
    const loaded = hls === this.attachedHls ? null : hls?.latestLevelDetails;
    this.attachedHls = hls;
    if (loaded) onLevel(loaded.live, loaded.totalduration);
    return adapter.dispose;
  }

  private endAtServedDuration(): () => void {
    const { element, engine, stalls } = this;
    const latch = new EndLatch();
    return listen(element, {
      timeupdate: () => {
        const served = this.servedDuration;
        if (served === undefined || !latch.observe(endAtServedDuration(this.playerTime(), served))) return;
        latch.consume();
        pauseMedia(element);
        engine.dispatch({ t: "end" });
        if (!engine.state.intent.loop) stalls.noteEnd(true);
      },
      play: () => stalls.noteEnd(false),
    });
  }

  // ---- to the room

  private recordControl(effect: ControlEffect): void {
    if (!this.channel) return;
    if (effect.control === "play") this.stallWatcher?.armPlay();
    void this.controls.send(this.channel, effect);
  }

  private async sendProgressive(assetPos: number, localPos: number): Promise<void> {
    const result = await this.channel?.progressive(this.client.roomId, { assetPos, localPos });
    const record = this.record();
    // Somebody has sought elsewhere in the meantime.
    if (result?.ack?.reason === "stale_seek" && record && !record.sealed) {
      this.feed.feedSeek(record, recordPositionAt(record, serverNow()));
    }
  }

  private createStallWatcher(): StallReanchorWatcher {
    const { element, engine } = this;
    return createStallReanchorWatcher(element, {
      record: () => this.record(),
      intentPlay: () => engine.state.intent.play,
      actualPos: () => this.filePosition(),
      reachableEnd: () => reachableEndOf(engine.state, element, this.record()),
      ownAnchor: () => this.controls.ownAnchor,
      isPublisher: () => this.isPublisher(),
      minDriftS: () =>
        isSeekPreferred(!this.deps.isNativeHls(), rateCostOf(element))
          ? DEAD_BAND_SECONDS
          : SEEK_THRESHOLD_SECONDS,
      reanchor: (position) => this.reanchorAfterStall(position),
    });
  }

  private async reanchorAfterStall(position: number): Promise<RecordAnchor | null> {
    const { channel } = this;
    const anchor = channel && (await this.controls.reanchor(channel, position));
    if (anchor && this.segmenter() && this.engine.state.mode.pipe === "dam-s3-progressive") {
      const localPos = this.playerTime() + position - this.filePosition();
      void channel.progressive(this.client.roomId, { assetPos: position, localPos });
    }
    return anchor;
  }

  private reanchorAfterProgressiveSeek(position: number): void {
    const record = this.record();
    if (!this.channel || !record) return;
    if (progressiveResolveNeedsReanchor(record, position, serverNow())) {
      console.debug(`[stall-reanchor] progressive resolve → re-anchor at ${position.toFixed(3)}`);
      const result = this.controls.reanchor(this.channel, position);
      this.stallWatcher?.noteReanchor(result);
    } else {
      this.stallWatcher?.armLoad();
    }
  }

  // ---- from the user

  private createController(): FileController {
    const { client } = this;
    const controls: FileController = {
      ...this.engine.controller,
      play: () => this.play(),
      pause: () => this.pause(),
      pressHold: () => this.pressHold(),
    };
    return withPlaybackAnalytics(controls, () => ({
      pipeline: pipelineForDamType(client.getDAMStreamData().damType),
      roomId: client.roomId,
      mediaTime: this.roomPosition(),
    }));
  }

  private play(): void {
    if (this.isDisposed) {
      void this.channel?.control(this.client.roomId, { action: "play" });
      return;
    }
    this.engine.controller.play();
    if (!this.deps.isNativeHls()) return;
    const { element } = this;
    element.play().catch(() => {
      const retry = () => {
        if (!this.isDisposed && element.paused && this.engine.state.intent.play)
          element.play().catch(() => {});
      };
      if (element.readyState >= ReadyState.FUTURE_DATA) retry();
      else element.addEventListener("canplay", retry, { once: true });
    });
  }

  private pause(): void {
    if (this.isDisposed) {
      void this.channel?.control(this.client.roomId, { action: "pause" });
    } else if (this.engine.state.pressHold) {
      // The element may be about to present one more frame, which the tracker has to see first.
      cancelAnimationFrame(this.pauseRequest);
      this.pauseRequest = requestAnimationFrame(this.engine.controller.pause);
    } else {
      this.engine.controller.pause();
    }
  }

  private pressHold(): boolean {
    const { element } = this;
    const stamp = recentPressStamp();
    if (this.isDisposed || this.deps.isNativeHls() || stamp === null) return false;
    if (!this.engine.controller.pressHold()) return false;
    const coveredAt = this.deps.options().isSnapCoverArmed(element) ? performance.now() : null;
    this.tracker.noteHeldPress(stamp, element, { coveredAt });
    return true;
  }
}
