import { JOIN_TIMEOUT_TEXT, type StreamingStatus } from "../../src/shared/streamingStatus";
import { selectedSourceAnalyticsProps } from "../analytics/damPublishProps";
import { type LivePublishEndReason, normalizeEndReason } from "../analytics/livePublishes";
import { getPublishFailureTag, trackPublishFailure } from "../analytics/publishFailures";
import { errorMessage } from "../lib/errorMessage";
import { fileReadinessByName } from "../media/info/readiness";
import { protectionSyncedAtom } from "../policy/securityState";
import { publisherRoomIdAtom, type StreamingLoading } from "../stores/activityState";
import type { PipelineName } from "../stores/selectedSource";
import { fileNameOf, type SelectedSource, selectedSourceAtom } from "../stores/selectedSource";
import { sharedStore, untilTrue } from "../stores/sharedStore";
import { uploadHistoryAtom, uploadQueueAtom } from "../stores/uploadQueueState";
import { DamType, StreamMode } from "../stores/vocabulary";
import type { Pipeline, Pipelines } from "./pipelines/pipeline";
import { SurfacedStreamingError } from "./seat/publisherSeat";
import { isNativePublishActiveAtom } from "./store/liveState";
import { beginStreamingReset } from "./store/streamingGuards";
import { effectiveStreamModeAtom } from "./store/streamingState";
import { streamingStoreActions } from "./store/streamingStoreActions";
import { isCrossWorkspaceCancel } from "./streamingErrors";

/** An engine that never reports the expected state must not leave the button waiting. */
const PENDING_LIMIT_MS = 7_000;

const SWITCH_FAILED_TITLE = "Stream switch failed";

/** The gateway's messages when a start and a stop cross. The presenter sees the state anyway. */
const ROUTINE_RACES = /no such room|error setting ice locally|\bcode:\s*426\b|[a-z0-9]\(426\)[a-z0-9]/i;

export interface ActionDeps {
  engine: () => { getStatus(): Promise<StreamingStatus | null> } | undefined;
  showError: (title: string, body?: string) => void;
}

type Direction = NonNullable<StreamingLoading["direction"]>;

export interface StartRequest {
  isRestart?: boolean;
  /** Presents what waits there. Without it, the selection is presented. */
  pipeline?: PipelineName;
  position?: number;
}

interface Start {
  abort: AbortController;
  done: Promise<void>;
  /** Known once the start has taken its source: what is selected after that needs another start. */
  pipeline?: Pipeline;
}

/**
 * Start and Stop, for whichever pipeline carries the source. The latest request wins: a stop cancels a start
 * that is under way, a start waits until the former presentation has stopped, and two starts are one.
 */
export function createStreamingActions(deps: ActionDeps, pipelines: Pipelines) {
  let starting: Start | undefined;
  let settled: Promise<unknown> = Promise.resolve();
  let toggles = 0;
  let stops = 0;
  let replacements = 0;
  let pendingLimit: ReturnType<typeof setTimeout> | undefined;

  /** Completes quietly when a stop came in between. */
  function startStreaming({ isRestart = false, pipeline, position }: StartRequest = {}): Promise<void> {
    if (starting) return starting.done;
    const abort = new AbortController();
    const { signal } = abort;
    const former = settled;
    const run = async () => {
      try {
        await former;
        // A start before the workspace's protection settings are known would leave out what was chosen. The buttons
        // wait too, but not a switch of the presentation.
        await untilTrue(protectionSyncedAtom, signal);
        const source = sourceToPresent();
        if (signal.aborted) return;
        start.pipeline = pipeline ? pipelines.get(pipeline) : pipelines.for(source);
        await start.pipeline.start(source, { signal, isRestart, position });
      } catch (error) {
        if (!signal.aborted) throw error;
      } finally {
        if (starting === start) starting = undefined;
      }
    };
    const start: Start = { abort, done: Promise.resolve() };
    starting = start;
    const running = run();
    settled = running.catch(() => {});
    // The presenter need not wait for a cancelled start to finish; the next start does.
    const aborted = new Promise<void>((resolve) => signal.addEventListener("abort", () => resolve()));
    start.done = Promise.race([running, aborted]);
    return start.done;
  }

  function stopStreaming(reason?: LivePublishEndReason): Promise<unknown> {
    stops += 1;
    // Read before the abort, after which a pipeline that was starting may already be idle for this page.
    const live = pipelines.live() ?? pipelines.engine;
    starting?.abort.abort();
    starting = undefined;
    const stopped = live.stop(normalizeEndReason(reason, "stop"));
    settled = Promise.all([settled, stopped.catch(() => {})]);
    return stopped;
  }

  /** Ends the presentation, runs `between`, and presents the selection. Another stop meanwhile is final. */
  async function restartStreaming(between: () => Promise<unknown>): Promise<void> {
    const isShare = pipelines.live()?.name === "screenshare";
    const stopped = stopStreaming("switch");
    const number = stops;
    await stopped.catch((error) => {
      // Viewers may still see the former source, and another presentation would leave that running.
      deps.showError(
        SWITCH_FAILED_TITLE,
        `Could not stop the ${isShare ? "screenshare" : "current stream"}.`,
      );
      throw error;
    });
    // The stop's last status is still to come, and a stale "publishing" would pass for the new start.
    await readEngineStatus();
    await between();
    if (number !== stops) return;
    streamingStoreActions.setIsLoading(true, "switching");
    try {
      await startStreaming({ isRestart: true });
    } catch (error) {
      if (isWorthShowing(error)) deps.showError(SWITCH_FAILED_TITLE, "Could not start the new stream.");
      throw error;
    }
  }

  /**
   * Ends what is live, if anything is, and lets `next` present in its place. Another stop meanwhile is final. Rejects
   * when the former presentation can't be stopped.
   */
  async function replacePresentation(next: () => Promise<unknown>): Promise<void> {
    replacements += 1;
    const replacement = replacements;
    streamingStoreActions.setIsLoading(true, "switching");
    const stopped = stopStreaming("switch");
    const number = stops;
    try {
      await stopped;
      if (number === stops) await next();
    } finally {
      if (replacement === replacements) endWaiting("switching", false);
    }
  }

  /** Ends the loading state: at once, or when the engine reports the state that it was asked for. */
  function endWaiting(direction: Direction, isEngineAwaited: boolean): void {
    const end = () => streamingStoreActions.clearLoadingIfDirection(direction);
    clearTimeout(pendingLimit);
    if (isEngineAwaited) pendingLimit = setTimeout(end, PENDING_LIMIT_MS);
    else end();
  }

  async function readEngineStatus(): Promise<void> {
    streamingStoreActions.setStreamingStatus((await deps.engine()?.getStatus()) ?? null);
  }

  /** The presenter's button. Never fails: it shows its own messages. */
  async function toggleStreaming(request: Omit<StartRequest, "isRestart"> = {}): Promise<void> {
    toggles += 1;
    const number = toggles;
    const roomId = sharedStore.get(publisherRoomIdAtom);
    const source = sharedStore.get(selectedSourceAtom);
    const live = pipelines.live();
    const chosen = request.pipeline ? pipelines.get(request.pipeline) : pipelines.for(source);
    const direction = live ? "stopping" : "starting";
    streamingStoreActions.setIsLoading(true, direction);
    clearTimeout(pendingLimit);
    if ((live ?? chosen) === pipelines.engine) endWaiting(direction, true);
    try {
      await (live ? stopStreaming() : startStreaming(request));
      // An engine that had lost the gateway, or was never asked to start, has nothing to report.
      if (number === toggles && !sharedStore.get(isNativePublishActiveAtom)) endWaiting(direction, false);
    } catch (error) {
      if (number === toggles) {
        endWaiting(direction, false);
        if (isWorthShowing(error))
          deps.showError(`Failed to toggle stream: ${errorMessage(error, "Unknown error")}`);
      }
      if (isCrossWorkspaceCancel(error)) return;
      console.error("[toggleStreaming] Failed to toggle stream:", error);
      const tag = getPublishFailureTag(error);
      trackPublishFailure({
        ...selectedSourceAnalyticsProps(source),
        stage: tag?.stage ?? (live ? "stop" : "publish"),
        errorMessage: errorMessage(error, "Unknown error"),
        roomId: tag?.roomId ?? roomId,
      });
    }
  }

  /** Ends the presentation, if there is one, and selects nothing. Never fails. */
  async function clearSelection(): Promise<void> {
    const endReset = beginStreamingReset();
    const attempt = (step: Promise<unknown>) =>
      step.catch((error) => console.warn("[StreamingActions] Failed to stop streaming during reset:", error));
    // Show "stopping" only when live: removing a source before the start stops no stream.
    if (pipelines.live()) streamingStoreActions.setIsLoading(true, "stopping");
    const chosen = pipelines.for(sharedStore.get(selectedSourceAtom));
    await attempt(stopStreaming());
    // The engine may hold a source that the page has lost.
    await attempt(
      Promise.all([...new Set([chosen, pipelines.engine])].map((pipeline) => pipeline.release())),
    );
    streamingStoreActions.setSelectedSource(null);
    // The engine sends no status when nothing has changed for it.
    await attempt(readEngineStatus());
    endReset();
    streamingStoreActions.setIsLoading(false);
  }

  /** Also takes the watermark away: it belonged to the source. */
  async function resetStreaming(): Promise<void> {
    await clearSelection();
    streamingStoreActions.setWatermark("");
  }

  return {
    startStreaming,
    stopStreaming,
    startingPipeline: () => starting?.pipeline,
    restartStreaming,
    replacePresentation,
    endWaiting,
    readEngineStatus,
    toggleStreaming,
    clearSelection,
    resetStreaming,
    clearSource: resetStreaming,
  };
}

export type StreamingActions = ReturnType<typeof createStreamingActions>;

const isWorthShowing = (error: unknown) =>
  !(error instanceof SurfacedStreamingError) &&
  !isCrossWorkspaceCancel(error) &&
  !ROUTINE_RACES.test(errorMessage(error, "")) &&
  !errorMessage(error, "").includes(JOIN_TIMEOUT_TEXT);

/** The selection; for a local file that is to be buffered, its stored copy once that is playable. */
function sourceToPresent(): SelectedSource | null {
  const source = sharedStore.get(selectedSourceAtom);
  const name = fileNameOf(source);
  if (source?.type !== "file" || !name || sharedStore.get(effectiveStreamModeAtom) !== StreamMode.DAM)
    return source;
  const { isReady, s3Key } = fileReadinessByName(
    name,
    sharedStore.get(uploadQueueAtom),
    sharedStore.get(uploadHistoryAtom),
  );
  return isReady && s3Key
    ? { type: "dam", damFile: { assetId: s3Key, name, damType: DamType.LOCAL } }
    : source;
}
