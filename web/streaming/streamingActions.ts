import { JOIN_TIMEOUT_TEXT, type StreamingStatus } from "../../src/shared/streamingStatus";
import { selectedSourceAnalyticsProps } from "../analytics/damPublishProps";
import { type LivePublishEndReason, normalizeEndReason } from "../analytics/mediaAnalytics";
import { getPublishFailureTag, trackPublishFailure } from "../analytics/publishFailures";
import { delay } from "../lib/delay";
import { errorMessage } from "../lib/errorMessage";
import { withoutFile } from "../lib/fileNames";
import { areRulesCurrentAtom } from "../policy/missedRules";
import { isJanusPublishingAtom, publisherRoomIdAtom, streamingStatusAtom } from "../stores/activityState";
import { isSwitchingAtomRead } from "../stores/presentation";
import { type PipelineName, type SelectedSource, selectedSourceAtom } from "../stores/selectedSource";
import { atom, sharedStore, untilTrue } from "../stores/sharedStore";
import { ConnectionStatus } from "../stores/vocabulary";
import type { Pipeline, Pipelines, StartOptions } from "./pipelines/pipeline";
import { reportSwitch } from "./reportSwitch";
import { type HeldSeat, nextStartFollows } from "./seat/heldSeat";
import { SurfacedStreamingError } from "./seat/publisherSeat";
import { isNativePublishActiveAtom } from "./store/liveState";
import { beginWork, callOffChanges, type Work } from "./store/presentationWork";
import { isStreamingResetInProgressAtom } from "./store/streamingGuards";
import { isStoppedByHandAtom } from "./store/streamingState";
import { dismissInterruption, START_AGAIN_TEXT } from "./store/streamNotices";
import { isStartDeclined } from "./streamingErrors";

const SWITCH_FAILED_TITLE = "Stream switch failed";
const STOP_AGAIN_TEXT = "Press Stop presenting to try again.";
const LASTING_FAULT_TEXT = "If it keeps happening, contact support.";

/** What the gateway says when a stop and a start overlap. 426 is its code for a room that isn't there. */
const JANUS_RACE = /no such room|error setting ice locally|code:\s*426\b|\w\(426\)\w/i;

/** Of a failed start, the desktop process returns only the text. */
const isJanusRace = (text: string) => text.includes(JOIN_TIMEOUT_TEXT) || JANUS_RACE.test(text);

/** A start that has its seat is live by then, or hardly ever. */
const SEATED_START_MS = 3_000;

export interface ActionDeps {
  held: Pick<HeldSeat, "record">;
  engine: () => { getStatus(): Promise<StreamingStatus | null> } | undefined;
  takeStatus: (status: StreamingStatus | null) => void;
  showError: (title: string, body?: string) => void;
}

export interface StartRequest extends Pick<StartOptions, "openLate" | "film"> {
  isRestart?: boolean;
  /** Presents what waits there. Without it, the selection is presented. */
  pipeline?: PipelineName;
  /** Title and text of a failed switch, where more can be said of it. */
  failureTexts?: readonly [title: string, text: string];
}

interface Start {
  abort: AbortController;
  /** What the page held when it began. */
  former: ReturnType<HeldSeat["record"]>;
  work: Work;
  done: Promise<void>;
  /** Known once the start has taken its source: what is selected after that needs another start. */
  pipeline?: Pipeline;
}

/** The engine may publish for a moment after it has been stopped, and not yet when it has been started. */
const isStopReportedAtom = atom((get) => !get(isNativePublishActiveAtom));
/** A reset goes on when the engine has stopped. */
const isStopOverAtom = atom((get) => get(isStopReportedAtom) && !get(isStreamingResetInProgressAtom));
const isStartReportedAtom = atom((get) => {
  const { janus } = get(streamingStatusAtom).publishers ?? {};
  return get(isStopReportedAtom) || janus === ConnectionStatus.Publishing || janus === ConnectionStatus.Error;
});

/**
 * Start and Stop, for whichever pipeline carries the source. The latest request wins: a stop cancels a start
 * that is under way, a start waits until the former presentation has stopped, and two starts are one.
 */
export function createStreamingActions(deps: ActionDeps, pipelines: Pipelines) {
  let starting: Start | undefined;
  let settled: Promise<unknown> = Promise.resolve();

  /** Completes quietly when a stop came in between. `true` stands for a restart. */
  function startStreaming(request: StartRequest | boolean = {}): Promise<void> {
    const options = typeof request === "boolean" ? { isRestart: request } : request;
    const { isRestart = false, pipeline, film, openLate } = options;
    if (starting) return starting.done;
    dismissInterruption();
    sharedStore.set(isStoppedByHandAtom, false);
    const abort = new AbortController();
    const { signal } = abort;
    const former = settled;
    const pipelineFor = (source: SelectedSource | null) =>
      pipeline ? pipelines.get(pipeline) : pipelines.for(source);
    const isOfEngine = pipelineFor(sharedStore.get(selectedSourceAtom)) === pipelines.engine;
    const work = isRestart ? beginWork("switching") : beginWork("starting", { isOfEngine });
    // A capture shows what was picked for it, whatever is selected.
    const sourceOf = (selected: SelectedSource | null) =>
      pipelines.for(selected) === pipelineFor(selected) ? selected : null;
    if (!sourceOf(sharedStore.get(selectedSourceAtom))) work.take(null);
    const run = async () => {
      let isReportAwaited = false;
      try {
        await former;
        // A start before the workspace's protection settings are known would leave out what was chosen. The buttons
        // wait too, but not a switch of the presentation.
        await untilTrue(areRulesCurrentAtom, signal);
        const source = sharedStore.get(selectedSourceAtom);
        if (signal.aborted) return;
        start.pipeline = pipelineFor(source);
        const taken = sourceOf(source);
        work.take(taken);
        await start.pipeline.start(taken, { signal, isRestart, film, openLate });
        isReportAwaited = start.pipeline === pipelines.engine && !signal.aborted;
      } catch (error) {
        if (!signal.aborted) throw error;
      } finally {
        if (starting === start) starting = undefined;
        // A status that told of a lost source during a switch was passed over.
        if (isReportAwaited)
          void work.endOnceReported(isStartReportedAtom).then(isRestart ? readEngineStatus : null);
        else work.end();
      }
    };
    const start: Start = { abort, former: deps.held.record(), work, done: Promise.resolve() };
    starting = start;
    const running = run();
    settled = running.catch(() => {});
    // The presenter need not wait for a cancelled start to finish; the next start does.
    const aborted = new Promise<void>((resolve) => signal.addEventListener("abort", () => resolve()));
    start.done = Promise.race([running, aborted]);
    return start.done;
  }

  /** Calls off what viewers don't see yet. What is live goes on, unless the service has ended it for that already. */
  function cancelStart(): void {
    callOffChanges();
    starting?.abort.abort();
    starting = undefined;
  }

  /** Takes the presentation off the air. */
  function end(reason?: LivePublishEndReason): Promise<void> {
    const endReason = normalizeEndReason(reason, "stop");
    // The capture window of a meeting client has a seat of its own, and can be what has superseded this page's.
    const isMeant = ({ name }: Pipeline) => endReason !== "superseded" || name !== "detached";
    // Read before the abort, after which a pipeline that was starting may already be idle for this page.
    const onAir = pipelines.onAir().filter(isMeant);
    cancelStart();
    // One can wait for its seat beside the one that is live.
    const ending = onAir.length > 0 ? onAir : [pipelines.engine];
    const ended = Promise.all(ending.map((one) => one.stop(endReason))).then(() => {});
    settled = Promise.all([settled, ended.catch(() => {})]);
    return ended;
  }

  /** Resolves when viewers see the end. */
  function stopStreaming(reason?: LivePublishEndReason): Promise<void> {
    const live = pipelines.live();
    if (live) sharedStore.set(isStoppedByHandAtom, normalizeEndReason(reason, "stop") === "stop");
    // What waits for its start has nothing to stop.
    if (!live && !starting) return end(reason);
    const work = beginWork("stopping", { isOfEngine: (live ?? pipelines.engine) === pipelines.engine });
    const ended = end(reason);
    ended.then(() => work.endOnceReported(isStopOverAtom), work.end);
    return ended;
  }

  /** The presenter takes a pick back. With its seat it has ended what was live, and only a stop ends it. */
  function takeBack(): Promise<void> {
    if (starting && deps.held.record() !== starting.former) return stopStreaming();
    cancelStart();
    return Promise.resolve();
  }

  /** A start that viewers don't see yet gives way to the next one. With its seat it goes first, or they would see nothing. */
  async function callOffStart(): Promise<void> {
    const given = starting;
    if (!given) return;
    const isSeated = deps.held.record() !== given.former;
    if (isSeated) await Promise.race([given.done.catch(() => {}), delay(SEATED_START_MS)]);
    given.abort.abort(nextStartFollows);
    if (starting === given) starting = undefined;
  }

  /**
   * Presents the selection, or what waits in another pipeline, in place of what is live. That goes on until the next one
   * has its seat, and after a refusal. Another stop meanwhile is final.
   */
  async function replacePresentation(
    request: Omit<StartRequest, "isRestart"> = {},
    work = beginWork("switching"),
  ): Promise<void> {
    if (pipelines.live()) reportSwitch();
    try {
      callOffChanges(work);
      await callOffStart();
      if (work.isCurrent()) await startStreaming({ ...request, isRestart: true });
    } catch (error) {
      const texts = request.failureTexts ?? [SWITCH_FAILED_TITLE, "Could not start the new stream."];
      if (isWorthShowing(error)) deps.showError(...texts);
      throw error;
    } finally {
      work.end();
    }
  }

  async function readEngineStatus(): Promise<void> {
    try {
      const engine = deps.engine();
      if (engine) deps.takeStatus(await engine.getStatus());
    } catch (error) {
      console.warn("[StreamingActions] The engine's status could not be read:", error);
    }
  }

  /** The presenter's button. Never fails: it shows its own messages. */
  async function toggleStreaming(request: Omit<StartRequest, "isRestart"> = {}): Promise<void> {
    const roomId = sharedStore.get(publisherRoomIdAtom);
    const source = sharedStore.get(selectedSourceAtom);
    // Between the two presentations of a switch, none is live.
    const isLive = pipelines.live() !== undefined || sharedStore.get(isSwitchingAtomRead);
    dismissInterruption();
    try {
      await (isLive ? stopStreaming() : startStreaming(request));
    } catch (error) {
      const text = errorMessage(error, "Unknown error");
      // The presenter has gone on: the stop of the former presentation is no longer what they look at.
      const isOvertaken = isLive && starting !== undefined;
      // Nothing is lost by a failed start then: it is live all the same, or about to be.
      const isHarmless =
        !isLive && isJanusRace(text) && (starting !== undefined || sharedStore.get(isJanusPublishingAtom));
      if (!isOvertaken && !isHarmless && isWorthShowing(error)) {
        const nextStep = isLive ? STOP_AGAIN_TEXT : START_AGAIN_TEXT;
        deps.showError(`Failed to toggle stream: ${text}`, `${nextStep} ${LASTING_FAULT_TEXT}`);
      }
      if (isStartDeclined(error)) return;
      console.error("[toggleStreaming] Failed to toggle stream:", error);
      const tag = getPublishFailureTag(error);
      trackPublishFailure({
        ...selectedSourceAnalyticsProps(source),
        stage: tag?.stage ?? (isLive ? "stop" : "publish"),
        errorMessage: withoutFile(text, source?.filePath),
        roomId: tag?.roomId ?? roomId,
      });
    }
  }

  return {
    startStreaming,
    stopStreaming,
    /** The start that has taken its source, but isn't live yet. */
    startUnderWay: () =>
      starting?.pipeline ? { pipeline: starting.pipeline, work: starting.work } : undefined,
    takeBack,
    replacePresentation,
    readEngineStatus,
    toggleStreaming,
  };
}

export type StreamingActions = ReturnType<typeof createStreamingActions>;

const isWorthShowing = (error: unknown) =>
  !(error instanceof SurfacedStreamingError) && !isStartDeclined(error);
