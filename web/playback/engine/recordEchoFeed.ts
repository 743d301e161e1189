import { listen } from "../../lib/listen";
import type { PlaybackRecord } from "../../realtime/events/playback";
import { isAdvancing, isBufferedAt, lacksSource } from "../sync/bufferedRanges";
import { clampBeforeEnd } from "../sync/frameMath";
import { recordPositionAt } from "../sync/playbackRecord";
import { type Echo, reconcilePlaybackRecord } from "../sync/reconcilePlaybackRecord";
import { isServerClockSynced, serverNow } from "../sync/serverClock";
import { isShortFilm } from "../sync/shortFilm";
import { assetToElementTime } from "../sync/timeMapping";
import { nearAvailableEnd, shouldCorrectPeriodically } from "./drift/driftRules";
import { filePositionOf, reachableEndOf } from "./positions";
import { isAtRest } from "./restOnAnchor";
import type { RuntimeParts } from "./runtimeParts";

const CHECK_INTERVAL_MS = 2000;
/** Just after the drift corrector's quiet second. */
const CHECK_AFTER_PLAYING_MS = 1300;
/** The playlist of an encrypted copy may end a little before its film. */
const AT_END_SECONDS = 0.1;
/** Within this time after a start its record reaches every viewer who is connected. */
const START_LAG_MS = 1000;

interface RecordEchoFeedDeps extends RuntimeParts {
  /** The player is at the end of what is served. */
  atEnd(): boolean;
}

/** Decides when the engine hears of the room's record, and adds what only this player knows. */
export class RecordEchoFeed {
  /** Set while a record is held back for this page's own action: the record before it. */
  private owed: { previous: PlaybackRecord | null } | null = null;
  private afterPlayingTimer: ReturnType<typeof setTimeout> | undefined;
  private readonly interval = setInterval(() => this.check(), CHECK_INTERVAL_MS);
  private readonly stops: (() => void)[];

  constructor(private readonly deps: RecordEchoFeedDeps) {
    this.stops = [
      listen(document, { visibilitychange: () => document.hidden || this.tellEngine(null, "visibility") }),
      listen(deps.element, {
        playing: () => {
          clearTimeout(this.afterPlayingTimer);
          this.afterPlayingTimer = setTimeout(() => this.check(), CHECK_AFTER_PLAYING_MS);
        },
      }),
    ];
  }

  /** Tells of a record that was held back, as soon as this page's action is over. */
  catchUp(): void {
    if (this.owed) this.tellEngine(this.owed.previous);
  }

  dispose(): void {
    clearInterval(this.interval);
    clearTimeout(this.afterPlayingTimer);
    for (const stop of this.stops) stop();
  }

  private check(): void {
    const { engine, controls } = this.deps;
    const { seek, intent, pressHold } = engine.state;
    const record = this.deps.record();
    if (!record || document.hidden || pressHold || controls.controlInFlight()) return;
    if (seek.kind === "none" && (record.state === "playing" || intent.play) && this.isOff(record))
      this.tellEngine(null);
  }

  private isOff(record: PlaybackRecord): boolean {
    const { element } = this.deps;
    const { state } = this.deps.engine;
    const expectedTime = recordPositionAt(record, serverNow());
    return shouldCorrectPeriodically({
      elementTime: filePositionOf(element),
      expectedTime,
      reachableEnd: reachableEndOf(element, record),
      loading: !element.paused && (state.elementBuffering || !isAdvancing(element)),
      wantPlay: record.state === "playing" && !this.deps.atEnd(),
      intentPlay: state.intent.play,
      nearEdge: state.elementBuffering || nearAvailableEnd(expectedTime, record.availableUntil),
    });
  }

  /** Tells of the current record: it has just arrived, the player is new, or this page's own control was refused. */
  tellEngine(latest: PlaybackRecord | null, reason?: Echo["reason"]): void {
    const { element, engine, controls, tracker } = this.deps;
    const { intent, seek, pressHold } = engine.state;
    const record = this.deps.record();
    if (!record) return;
    // The engine has not heard of the records in between, and what they asked for still holds.
    const previous = this.owed?.previous ?? latest;
    const contradictsOwnControl =
      controls.playPauseInFlight() && (record.state === "playing") !== intent.play;
    if (pressHold || contradictsOwnControl || controls.isOvertaken(record) || this.playsToEnd(record)) {
      this.owed = { previous };
      return;
    }
    this.owed = null;

    const now = serverNow();
    const frameDuration = tracker.frameDuration();
    const echo = reconcilePlaybackRecord(
      record,
      previous,
      {
        intentPlay: intent.play,
        seekOpen: seek.kind !== "none",
        seekTarget: seek.kind === "none" ? null : seek.target,
        selfAnchorPos: controls.selfAnchorPos(),
        selfPausePos: controls.selfPausePos(),
      },
      now,
      {
        elementTime: filePositionOf(element),
        buffered: isBufferedAt(element, assetToElementTime(element, recordPositionAt(record, now))),
        atEnd: this.deps.atEnd(),
        reason,
        synced: isServerClockSynced(),
        frame: { frameDuration, pausedInPlace: tracker.pausedInPlace() },
      },
    );
    // At the duration itself there is no frame, and an element sent there reports that it has ended.
    if (isAtRest(record)) echo.videoTime = clampBeforeEnd(echo.videoTime, record.duration, frameDuration);
    // Everybody sees a short film from the frame on which it was started, though its record takes a moment to come.
    const isJustStarted =
      record.state === "playing" && !intent.play && now - record.anchorServerMs < START_LAG_MS;
    if (echo.action === "seek" && isJustStarted && isShortFilm(record.duration))
      echo.videoTime = record.anchorPos;
    engine.dispatch({ t: "echo", ...echo });
  }
  /** The room's short film has ended, and this player, which started late, still has to show the rest of it. */
  private playsToEnd({ state: roomState, duration, anchorServerMs }: PlaybackRecord): boolean {
    const { element, engine } = this.deps;
    const { intent, seek } = engine.state;
    if (roomState !== "ended" || !isShortFilm(duration) || !intent.play || engine.needsGesture) return false;
    // Safari's own player follows the room by itself.
    if (this.deps.isNativeHls()) return false;
    // Who was away for longer than the film lasts has not just started late.
    if (serverNow() - anchorServerMs > 2 * duration * 1000) return false;
    const end = duration - AT_END_SECONDS;
    // It can take longer to load than to play.
    if (seek.kind === "manifest-wait") return seek.target < end;
    return seek.kind === "none" && !lacksSource(element) && filePositionOf(element) < end;
  }
}
