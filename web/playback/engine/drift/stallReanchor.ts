import { listen } from "../../../lib/listen";
import { clamp, isPositiveNumber } from "../../../lib/numbers";
import type { PlaybackRecord } from "../../../realtime/events/playback";
import { waitedAtGapUntil } from "../../player/waitAtGaps";
import { isAdvancing, ReadyState } from "../../sync/bufferedRanges";
import { isOwnSeekInFlight } from "../../sync/ownSeek";
import { isHlsFileRecord, recordPositionAt, roundRestOf } from "../../sync/playbackRecord";
import type { ControlBody } from "../../sync/playbackRecordChannel";
import { serverNow } from "../../sync/serverClock";
import { SEEK_THRESHOLD_SECONDS } from "./driftRules";

/*
 * The record runs on while a player stalls. Most players then catch up by themselves. But the one that the
 * room waits for (whoever just jumped, or the presenter of a file that still grows) moves the record back
 * to where it really is, so that nobody is shown what it has not seen.
 */

const SHORTEST_STALL_MS = 300;
/** Whoever jumps on a slow connection would otherwise take others back over all that they have seen since. */
const LONGEST_WAIT_MS = 3000;
const REANCHOR_SPACING_MS = 1000;
/** An anchor set at most this long before a stall began may have caused it. */
const ANCHOR_LOOKBACK_MS = 1500;
const MOVING_AGAIN_SECONDS = 0.02;
const EDGE_SECONDS = 1;
const PLAY_RESTART = { watchMs: 3000, progressSeconds: 0.1, maxLeadSeconds: 0.5 };

export type RecordAnchor = Pick<
  PlaybackRecord,
  "epoch" | "anchorServerMs" | "anchorPos" | "anchorAuto" | "seekId"
>;

export const recordAnchorOf = ({
  epoch,
  anchorServerMs,
  anchorPos,
  anchorAuto,
  seekId,
}: PlaybackRecord): RecordAnchor => ({ epoch, anchorServerMs, anchorPos, anchorAuto, seekId });

export const isSameAnchor = (a: RecordAnchor, b: RecordAnchor | null | undefined): boolean =>
  a.epoch === b?.epoch && a.anchorServerMs === b.anchorServerMs && a.anchorPos === b.anchorPos;

/** As an upload grows, the service moves the anchor of a room that waits for it, but keeps the seek's id. */
function commandOf(record: PlaybackRecord, ownAnchor: RecordAnchor | null): RecordAnchor {
  const isOwn = record.epoch === ownAnchor?.epoch && record.seekId === ownAnchor.seekId;
  return record.anchorAuto && isOwn ? ownAnchor : record;
}

const isOwnCommand = (record: PlaybackRecord, ownAnchor: RecordAnchor | null): boolean =>
  isSameAnchor(commandOf(record, ownAnchor), ownAnchor);

export const reanchorCommand = (position: number): ControlBody => ({
  action: "seek",
  position,
  reanchor: true,
});

interface Start {
  /** Monotonic. */
  startedAt: number;
  startedServerMs: number;
}

interface Stall extends Start {
  /** It began at the end of what has been uploaded or ingested, or beyond. */
  atEdge: boolean;
  unsealed?: boolean;
  cause?: "seeking" | "waiting";
}

interface LastReanchor {
  at: number;
  /** Known once the service has replied. */
  anchor?: RecordAnchor | null;
}

interface ReanchorFacts {
  record: PlaybackRecord;
  serverNowMs: number;
  /** The element's position in file time. */
  actualPos: number;
  /** The anchor that this page's last accepted command produced. */
  ownAnchor: RecordAnchor | null;
  minDriftS?: number;
}

export interface StallFacts extends ReanchorFacts {
  stall: Stall;
  resumedAt: number;
  /** Until then, what the player needed wasn't uploaded yet. Monotonic. */
  missingUntil: number;
  intentPlay: boolean;
  elementPaused: boolean;
  isPublisher: boolean;
  isOnlyViewer: boolean;
  lastReanchor: LastReanchor | null;
}

const ranAhead = ({ record, serverNowMs, actualPos }: ReanchorFacts) =>
  recordPositionAt(record, serverNowMs) - actualPos;

function hasLeftPlayerBehind(facts: ReanchorFacts): boolean {
  const { record, minDriftS = SEEK_THRESHOLD_SECONDS } = facts;
  const isFollowed = isHlsFileRecord(record) && record.state === "playing";
  return isFollowed && ranAhead(facts) > minDriftS;
}

/** Returns the file position to re-anchor the room at, or null. */
export function decideStallReanchor(facts: StallFacts): number | null {
  const { stall, resumedAt, lastReanchor } = facts;
  if (!facts.intentPlay || facts.elementPaused || resumedAt - stall.startedAt <= SHORTEST_STALL_MS)
    return null;
  if (lastReanchor && resumedAt - lastReanchor.at < REANCHOR_SPACING_MS) return null;
  return isWaitedFor(facts) && hasLeftPlayerBehind(facts) ? facts.actualPos : null;
}

function isWaitedFor({
  record,
  stall,
  resumedAt,
  missingUntil,
  serverNowMs,
  ownAnchor,
  isPublisher,
  isOnlyViewer,
  lastReanchor,
}: StallFacts): boolean {
  // Only the presenter may see the last seconds twice.
  if (isOnlyViewer && isOwnCommand(record, ownAnchor)) return true;
  const command = commandOf(record, ownAnchor);
  const followsCommand =
    command.anchorServerMs >= stall.startedServerMs - ANCHOR_LOOKBACK_MS && !command.anchorAuto;
  if (followsCommand) {
    const isShort = resumedAt - Math.max(stall.startedAt, missingUntil) <= LONGEST_WAIT_MS;
    return isSameAnchor(command, ownAnchor) && isShort && !isSameAnchor(record, lastReanchor?.anchor);
  }
  // A seek past the end of a channel has waited in the engine before it stalls.
  if (stall.atEdge && isSameAnchor(record, ownAnchor)) return true;
  if (loopWrappedDuringStall(record, stall.startedServerMs, serverNowMs)) return isPublisher;
  // A jump is waited for by the page that made it.
  const hasRunDry = stall.cause !== "seeking" && (stall.atEdge || (stall.unsealed ?? !record.sealed));
  return isPublisher && hasRunDry;
}

export function loopWrappedDuringStall(
  record: PlaybackRecord,
  startedServerMs: number,
  nowMs: number,
): boolean {
  const { loop, state, duration, anchorPos, anchorServerMs, rate } = record;
  if (!loop || state !== "playing" || !isPositiveNumber(duration)) return false;
  const round = duration + roundRestOf(record);
  const lap = (ms: number) => Math.floor((anchorPos + (rate * (ms - anchorServerMs)) / 1000) / round);
  return lap(nowMs) > lap(startedServerMs - ANCHOR_LOOKBACK_MS);
}

/** For an element that started late after this page's play. The lead makes up for the command's way there. */
export function decidePlayRestartReanchor(facts: ReanchorFacts & { play: Start }): number | null {
  const { record, play, ownAnchor } = facts;
  const latencySeconds = (commandOf(record, ownAnchor).anchorServerMs - play.startedServerMs) / 1000;
  if (!isOwnCommand(record, ownAnchor) || latencySeconds < 0 || !hasLeftPlayerBehind(facts)) return null;
  return facts.actualPos + clamp(latencySeconds, 0, PLAY_RESTART.maxLeadSeconds);
}

/** Positions are file time. */
export interface StallWatcherDeps {
  record(): PlaybackRecord | null;
  intentPlay(): boolean;
  actualPos(): number;
  reachableEnd(): number | null;
  ownAnchor(): RecordAnchor | null;
  isPublisher(): boolean;
  isOnlyViewer(): boolean;
  minDriftS(): number;
  /** Resolves with the resulting anchor, or null when the room did not move. */
  reanchor(position: number): Promise<RecordAnchor | null>;
}

export type StallReanchorWatcher = ReturnType<typeof createStallReanchorWatcher>;

const log = (text: string) => console.debug(`[stall-reanchor] ${text}`);
const startingNow = (): Start => ({ startedAt: performance.now(), startedServerMs: serverNow() });

/** Judges each stall of an element once, at the first real progress after it. */
export function createStallReanchorWatcher(element: HTMLMediaElement, deps: StallWatcherDeps) {
  let stall: Stall | null = null;
  /** Server time at which a source began to load. */
  let loadingSince = element.readyState < ReadyState.FUTURE_DATA ? serverNow() : null;
  let progressPos: number | null = null;
  let playRestart: (Start & { from: number }) | null = null;
  let playPendingUntil = 0;
  let lastReanchor: LastReanchor | null = null;

  const factsFor = (record: PlaybackRecord): ReanchorFacts => ({
    record,
    serverNowMs: serverNow(),
    actualPos: deps.actualPos(),
    ownAnchor: deps.ownAnchor(),
    minDriftS: deps.minDriftS(),
  });
  const describeLag = (facts: ReanchorFacts) =>
    `record ran ${ranAhead(facts).toFixed(3)} s past ${facts.actualPos.toFixed(3)}`;

  function startStall(cause: Stall["cause"]): void {
    const record = deps.record();
    // The room hears of this page's own play only after the element.
    if (stall || !record || (record.state !== "playing" && !playRestart)) return;
    const end = deps.reachableEnd();
    const atEdge = end !== null && deps.actualPos() >= end - EDGE_SECONDS;
    stall = { ...startingNow(), atEdge, unsealed: !record.sealed, cause };
  }

  function onStalling(cause: Stall["cause"]): void {
    progressPos = null;
    if (!element.paused) startStall(cause);
  }

  function onLoading(): void {
    progressPos = null;
    if (!stall) loadingSince = serverNow();
  }

  function onProgress(): void {
    checkPlayRestart();
    if ((!stall && loadingSince === null) || !isAdvancing(element)) return;
    const position = deps.actualPos();
    progressPos = Math.min(progressPos ?? position, position);
    // A late start is judged first: its re-anchor makes up for the way of the command.
    const isStarting = watchedPlayRestart() !== null;
    if (position - progressPos < (isStarting ? PLAY_RESTART.progressSeconds : MOVING_AGAIN_SECONDS)) return;
    const record = deps.record();
    const ended = stall ?? stallOfLoad(record);
    progressPos = null;
    loadingSince = null;
    stall = null;
    if (record && ended) judge(ended, record);
  }

  /** A load counts as a stall from the moment at which the room was started during it. */
  function stallOfLoad(record: PlaybackRecord | null): Stall | null {
    if (loadingSince === null || record?.state !== "playing") return null;
    const waitedMs = serverNow() - record.anchorServerMs;
    if (record.anchorServerMs < loadingSince - ANCHOR_LOOKBACK_MS || waitedMs <= 0) return null;
    return { startedAt: performance.now() - waitedMs, startedServerMs: record.anchorServerMs, atEdge: false };
  }

  function judge(ended: Stall, record: PlaybackRecord): void {
    const facts: StallFacts = {
      ...factsFor(record),
      stall: ended,
      resumedAt: performance.now(),
      missingUntil: waitedAtGapUntil(element),
      intentPlay: deps.intentPlay(),
      elementPaused: element.paused,
      isPublisher: deps.isPublisher(),
      isOnlyViewer: deps.isOnlyViewer(),
      lastReanchor,
    };
    const position = decideStallReanchor(facts);
    const ms = Math.round(facts.resumedAt - ended.startedAt);
    if (position !== null) {
      playRestart = null;
      const where = `${ended.atEdge ? " at the edge" : ""}${ended.cause ? ` (${ended.cause})` : ""}`;
      log(`loaded ${ms} ms${where} → re-anchor at ${position.toFixed(3)}`);
      noteReanchor(deps.reanchor(position));
    } else if (ended.atEdge) {
      log(`edge wait ${ms} ms not re-anchored (publisher: ${facts.isPublisher}, record ${record.state})`);
    } else if (ms > SHORTEST_STALL_MS) {
      const isIssuer = isSameAnchor(record, facts.ownAnchor);
      log(`loaded ${ms} ms, not re-anchored (${describeLag(facts)}, issuer: ${isIssuer})`);
    }
  }

  function watchedPlayRestart() {
    if (playRestart && performance.now() - playRestart.startedAt > PLAY_RESTART.watchMs) playRestart = null;
    return playRestart;
  }

  function checkPlayRestart(): void {
    const play = watchedPlayRestart();
    if (!play || !isAdvancing(element) || deps.actualPos() - play.from < PLAY_RESTART.progressSeconds) return;
    const record = deps.record();
    if (record?.state !== "playing" || !isOwnCommand(record, deps.ownAnchor())) return;
    playRestart = null;
    const facts = factsFor(record);
    const position = decidePlayRestartReanchor({ ...facts, play });
    const summary = `play restarted ${Math.round(performance.now() - play.startedAt)} ms, ${describeLag(facts)}`;
    log(
      position === null ? `${summary}: not re-anchored` : `${summary} → re-anchor at ${position.toFixed(3)}`,
    );
    if (position === null) return;
    playPendingUntil = performance.now() + PLAY_RESTART.watchMs;
    noteReanchor(
      deps.reanchor(position).finally(() => {
        playPendingUntil = 0;
      }),
    );
  }

  function noteReanchor(result: Promise<RecordAnchor | null>): void {
    const noted: LastReanchor = { at: performance.now() };
    lastReanchor = noted;
    void result.then((anchor) => {
      noted.anchor = anchor;
    });
  }

  const dispose = listen(element, {
    seeking: () => isOwnSeekInFlight(element) || onStalling("seeking"),
    waiting: () => onStalling("waiting"),
    pause() {
      stall = null;
      progressPos = null;
      playRestart = null;
      playPendingUntil = 0;
    },
    emptied: onLoading,
    loadstart: onLoading,
    playing: onProgress,
    timeupdate: onProgress,
    canplay: onProgress,
    seeked: onProgress,
  });

  return {
    /** This page has asked the room to play. */
    armPlay(): void {
      playRestart = { ...startingNow(), from: deps.actualPos() };
    },
    /** While true, drift correction would undo a re-anchor that may still come. */
    playPending: (): boolean => watchedPlayRestart() !== null || performance.now() < playPendingUntil,
    dispose,
  };
}
