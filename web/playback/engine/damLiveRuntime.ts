import type Hls from "hls.js";
import { pipelineForDamType } from "../../analytics/sourceVocabulary";
import { combineEnds } from "../../lib/combineEnds";
import { listen } from "../../lib/listen";
import type { PlaybackRecord } from "../../realtime/events/playback";
import { publisherRoomIdAtom } from "../../stores/activityState";
import { ownPresentingRoomIdAtom } from "../../stores/meetingRoomState";
import { sharedStore } from "../../stores/sharedStore";
import { DamType } from "../../stores/vocabulary";
import { isDrivenByNativeFairplay } from "../player/fairplay/webkitElement";
import { lacksSource, ReadyState } from "../sync/bufferedRanges";
import type { DAMClient } from "../sync/damClient";
import { driftCorrectionCount } from "../sync/driftStats";
import { positionFromRecord } from "../sync/extrapolation";
import { PausePositionTracker } from "../sync/pause/pausePositionTracker";
import { installPressTracking, recentPressStamp } from "../sync/playbackPress";
import { isRecordForPlayerAsset, roundRestMs } from "../sync/playbackRecord";
import type { PlaybackRecordChannel } from "../sync/playbackRecordChannel";
import { serverNow } from "../sync/serverClock";
import { isShortFilm } from "../sync/shortFilm";
import { assetToElementTime, declaredFrameRate, elementDurationInAssetTime } from "../sync/timeMapping";
import { AttachedPlayer } from "./attachedPlayer";
import { isAtServedEnd } from "./endLatch";
import { createFileController } from "./fileController";
import { FrameStallWatch } from "./frameStallWatch";
import { type FileController, PlaybackEngine } from "./playbackEngine";
import { PlaybackStatusPublisher } from "./playbackStatus";
import type { PlaybackTelemetrySource } from "./playbackTelemetry";
import { PlaybarClock } from "./playbarTime";
import { filePositionOf } from "./positions";
import { RecordEchoFeed } from "./recordEchoFeed";
import { buildHydrateSnapshot } from "./reducer/applyHydrate";
import { type ControlEffect, playbackView } from "./reducer/engineState";
import { restOnAnchor } from "./restOnAnchor";
import type { RuntimeParts } from "./runtimeParts";
import { SentControls } from "./sentControls";

/** What the player lends the runtime. */
export interface DamRuntimeOptions {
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
 * (`connect`), and that of each player instance on the element (`AttachedPlayer`).
 */
export class DamLiveRuntime {
  readonly controller: FileController;
  private readonly engine: PlaybackEngine;
  private readonly tracker = new PausePositionTracker();
  private readonly controls: SentControls;
  private readonly parts: RuntimeParts;
  private readonly feed: RecordEchoFeed;
  private readonly rest: ReturnType<typeof restOnAnchor>;
  private readonly status: PlaybackStatusPublisher;
  private readonly stalls: FrameStallWatch;
  private readonly playbarClock = new PlaybarClock();
  private readonly stopListening: () => void;

  private channel: PlaybackRecordChannel | null = null;
  private player: AttachedPlayer | null = null;
  /** What was attached last, also once that is over. */
  private lastHls: Hls | null = null;
  private hasSource = false;
  /** A reload, as after a network error, has taken the element's frame away. */
  private isEmptied = false;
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
      if (!isDone && !controls.controlInFlight()) this.feed.tellEngine(null);
      this.afterChange();
    });
    const parts: RuntimeParts = {
      element,
      client,
      engine,
      controls,
      tracker,
      record: () => this.record(),
      channel: () => this.channel,
      isPublisher: () => this.isPublisher(),
      isNativeHls: deps.isNativeHls,
    };
    this.engine = engine;
    this.controls = controls;
    this.parts = parts;
    this.feed = new RecordEchoFeed({
      ...parts,
      atEnd: () =>
        isAtServedEnd(
          { currentTime: filePositionOf(element), ended: element.ended },
          this.player?.servedDuration,
        ),
    });
    this.rest = restOnAnchor(parts);
    this.stalls = new FrameStallWatch(element, {
      shouldBePlaying: () => positionFromRecord(this.record(), client).playing,
      isExempt: () =>
        isDrivenByNativeFairplay(element) && client.getDAMStreamData().damType === DamType.LOCAL,
      onChange: () => this.status.publish(),
    });
    this.status = new PlaybackStatusPublisher(client.roomId, () => ({
      view: playbackView(engine.state),
      elementLoading: element.seeking || this.isEmptied,
      framesStalled: this.stalls.isStalled,
      needsGesture: engine.needsGesture,
      isNativeHls: deps.isNativeHls(),
      playerAssetId: deps.options().playerAssetId(),
      displayTime: this.playbarClock.read({
        state: engine.state,
        player: { currentTime: filePositionOf(element), duration: elementDurationInAssetTime(element) },
        serverPlaybackTime: this.roomPosition(),
        framesStalled: this.stalls.isStalled,
      }),
      servedDuration: this.player?.servedDuration,
      record: this.record(),
    }));
    this.controller = createFileController({
      ...parts,
      isDisposed: () => this.isDisposed,
      isSnapCoverArmed: () => deps.options().isSnapCoverArmed(element),
    });

    engine.subscribe(() => this.afterChange());
    const publish = () => this.status.publish();
    const noteEmptied = (isEmptied: boolean) => () => {
      this.isEmptied = isEmptied;
      publish();
    };
    this.stopListening = combineEnds(
      listen(element, {
        seeking: publish,
        seeked: publish,
        emptied: noteEmptied(true),
        loadeddata: noteEmptied(false),
        canplay: noteEmptied(false),
      }),
      listen(element, { loadeddata: () => this.stalls.start() }),
    );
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

  /** Follows the player instance that the element has now. Returns the function that stops it. */
  attachPlayer(): () => void {
    const hls = this.deps.hls();
    const player = new AttachedPlayer(this.parts, this.stalls, hls);
    this.player = player;
    const detach = player.attach(hls !== this.lastHls);
    this.lastHls = hls;
    this.onRecord(null);
    return () => {
      this.player = null;
      detach();
    };
  }

  /** Where a player has to start, if not at the room's position. In file time. */
  awaitedStart(): number | undefined {
    const { seek } = this.engine.state;
    if (seek.kind === "none") return undefined;
    // The room hasn't confirmed this page's own seek yet, or has ended a short film while it was loading.
    const isAhead = this.controls.controlInFlight();
    const isLate = this.record()?.state === "ended" && isShortFilm(this.client.getDuration());
    return isAhead || (isLate && seek.kind === "manifest-wait") ? seek.target : undefined;
  }

  /** The room plays, but this player rests between two rounds of a loop. */
  awaitsRound(): boolean {
    return this.engine.state.awaitsRound;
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
          : { pos: filePositionOf(element), fps: declaredFrameRate(element) },
      corrections: () => driftCorrectionCount(element),
      rate: () => element.playbackRate,
    };
  }

  dispose(): void {
    this.isDisposed = true;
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
      recordControl: (effect) => this.recordControl(effect),
      record: () => this.record(),
      roundRestMs: () => roundRestMs(this.record(), serverNow()),
      pausePosition: () =>
        lacksSource(element)
          ? assetToElementTime(element, this.roomPosition())
          : (tracker.pressPosition(recentPressStamp()) ??
            tracker.pausePositionAt(performance.now(), element)),
      holdDriftCorrection: () => this.player?.reanchor.isPending() ?? false,
      onNeedsGestureChange: () => this.status.publish(),
    });
  }

  // ---- from the room

  private onRecord(previous: PlaybackRecord | null): void {
    if (this.record()?.sealed && !previous?.sealed) this.engine.recheckSeal();
    this.feed.tellEngine(previous);
    this.afterChange();
  }

  /** Runs after every change of the engine, the record or the controls in flight. */
  private afterChange(): void {
    if (this.isDisposed) return;
    this.feed.catchUp();
    this.rest.check();
    this.status.publish();
  }

  // ---- to the room

  private recordControl(effect: ControlEffect): void {
    if (!this.channel) return;
    if (effect.control === "play") this.player?.reanchor.notePlay();
    void this.controls.send(this.channel, effect);
  }
}
