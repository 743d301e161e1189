import { selectedSourceAnalyticsProps } from "../analytics/damPublishProps";
import type { LivePublishEndReason } from "../analytics/livePublishes";
import { normalizeEndReason } from "../analytics/livePublishes";
import { getPublishFailureTag, trackPublishFailure } from "../analytics/publishFailures";
import { errorMessage } from "../lib/errorMessage";
import { publisherRoomIdAtom, streamingStatusAtom } from "../stores/activityState";
import { atom, sharedStore } from "../stores/sharedStore";
import {
  ConnectionStatus,
  isCrossWorkspaceCancel,
  StreamingError,
  StreamingErrorCode,
} from "../stores/vocabulary";
import { ENGINE_DELIVERY, type EngineSource, protectionBlock } from "./protectionBlock";
import { selectedSourceAtom } from "./store/selectedSource";
import { beginStreamingReset } from "./store/streamingGuards";
import { streamingStoreActions } from "./store/streamingStoreActions";
import { createStreamingConnection, type PublisherDeps, SurfacedStreamingError } from "./streamingConnection";

/** An engine that never reports the expected state must not leave the button waiting. */
const PENDING_LIMIT_MS = 7_000;

/** Texts of the gateway when a start and an end cross; the presenter sees the state anyway. */
const ROUTINE_RACES =
  /no such room|timeout waiting for room join|error setting ice locally|\bcode:\s*426\b|[a-z0-9]\(426\)[a-z0-9]/i;

const LIVE: readonly (ConnectionStatus | undefined)[] = [
  ConnectionStatus.Publishing,
  ConnectionStatus.Connecting,
  ConnectionStatus.Connected,
];

/**
 * The engine publishes, or is about to. It is while there is a room: after a lost gateway the desktop app
 * takes the publish up again by itself, and until then the presenter must be able to stop it.
 */
export const isNativePublishActiveAtom = atom(
  (get) => get(publisherRoomIdAtom) !== null || LIVE.includes(get(streamingStatusAtom).publishers?.janus),
);

export interface ActionDeps extends PublisherDeps {
  showError: (text: string) => void;
}

interface Start {
  abort: AbortController;
  done: Promise<void>;
}

const isEngineSource = (type: string | undefined): type is EngineSource =>
  type !== undefined && Object.hasOwn(ENGINE_DELIVERY, type);

/**
 * Start and Stop. The latest request wins: a stop cancels a start that is under way, a start waits until
 * the engine has stopped, and two starts are one.
 */
export function createStreamingActions(deps: ActionDeps) {
  const connection = createStreamingConnection(deps);
  let starting: Start | undefined;
  let settled: Promise<unknown> = Promise.resolve();
  let toggles = 0;

  async function startEngineSource(signal: AbortSignal): Promise<void> {
    // A status that was pushed before the latest selection may still name no source, or the former one.
    const status = (await deps.engine()?.getStatus()) ?? null;
    const captured = status?.source?.video?.type;
    const kind = captured === "none" ? undefined : captured;
    const sourceKind = kind ?? sharedStore.get(selectedSourceAtom)?.type;
    if (!isEngineSource(sourceKind)) {
      throw new StreamingError("No streaming source selected", StreamingErrorCode.INVALID_STATE);
    }
    const block = protectionBlock(ENGINE_DELIVERY[sourceKind]);
    if (block) {
      deps.warn(block.title, block.body);
      throw new SurfacedStreamingError(block.title, StreamingErrorCode.INVALID_STATE);
    }
    // What an earlier presentation left: the service would report its end as that of the new one.
    const formerRoom = sharedStore.get(publisherRoomIdAtom);
    if (formerRoom) await connection.giveBackSeat(formerRoom, { isLeftOver: true });
    signal.throwIfAborted();
    await connection.startConnection(status, sourceKind, signal);
    // Sent again: the service may accept it only for a room that has a presenter.
    deps.sendWatermark();
  }

  /** Completes quietly when a stop came in between. */
  function startStreaming(): Promise<void> {
    if (starting) return starting.done;
    const abort = new AbortController();
    const former = settled;
    const run = async () => {
      try {
        await former;
        if (!abort.signal.aborted) await startEngineSource(abort.signal);
      } catch (error) {
        if (!abort.signal.aborted) throw error;
      } finally {
        if (starting === start) starting = undefined;
      }
    };
    const start: Start = { abort, done: Promise.resolve() };
    starting = start;
    const running = run();
    settled = running.catch(() => {});
    // The presenter need not wait for a cancelled start to finish; the next start does.
    const aborted = new Promise<void>((resolve) => {
      abort.signal.addEventListener("abort", () => resolve());
    });
    start.done = Promise.race([running, aborted]);
    return start.done;
  }

  function stopStreaming(reason?: LivePublishEndReason): Promise<void> {
    starting?.abort.abort();
    starting = undefined;
    const stopped = connection.stopConnection(normalizeEndReason(reason, "stop"));
    settled = Promise.all([settled, stopped.catch(() => {})]);
    return stopped;
  }

  function reportFailure(error: unknown, wasLive: boolean, isLatest: boolean, roomId: string | null): void {
    console.error("[toggleStreaming] Failed to toggle stream:", error);
    const message = errorMessage(error, "Unknown error");
    const isSurfaced = error instanceof SurfacedStreamingError;
    if (isLatest && !isSurfaced && !ROUTINE_RACES.test(message)) {
      deps.showError(`Failed to toggle stream: ${message}`);
    }
    const tag = getPublishFailureTag(error);
    trackPublishFailure({
      ...selectedSourceAnalyticsProps(sharedStore.get(selectedSourceAtom)),
      stage: tag?.stage ?? (wasLive ? "stop" : "publish"),
      errorMessage: message,
      roomId: tag?.roomId ?? roomId,
    });
  }

  /** The presenter's button. Never fails: it shows its own messages. */
  async function toggleStreaming(): Promise<void> {
    toggles += 1;
    const number = toggles;
    const roomId = sharedStore.get(publisherRoomIdAtom);
    const isLive = sharedStore.get(isNativePublishActiveAtom);
    const direction = isLive ? "stopping" : "starting";
    streamingStoreActions.setIsLoading(true, direction);
    // The engine's own state ends the waiting.
    const limit = setTimeout(() => {
      if (number === toggles) streamingStoreActions.clearLoadingIfDirection(direction);
    }, PENDING_LIMIT_MS);
    try {
      await (isLive ? stopStreaming() : startStreaming());
      // An engine that had lost the gateway, or was never asked to start, has nothing to report.
      if (!sharedStore.get(isNativePublishActiveAtom)) {
        streamingStoreActions.clearLoadingIfDirection(direction);
      }
    } catch (error) {
      clearTimeout(limit);
      const isLatest = number === toggles;
      if (isLatest) streamingStoreActions.setIsLoading(false);
      if (!isCrossWorkspaceCancel(error)) reportFailure(error, isLive, isLatest, roomId);
    }
  }

  /** Back to nothing selected; also when the presenter takes the source away. */
  async function resetStreaming(): Promise<void> {
    const endReset = beginStreamingReset();
    // Show "stopping" only when live: removing a source before the start stops no stream.
    if (sharedStore.get(isNativePublishActiveAtom)) streamingStoreActions.setIsLoading(true, "stopping");
    try {
      try {
        await stopStreaming();
      } catch (error) {
        console.warn("[StreamingActions] Failed to stop streaming during reset:", error);
      }
      await deps.engine()?.clearSource();
      streamingStoreActions.setWatermark("");
      streamingStoreActions.setSelectedSource(null);
      // The engine says nothing by itself when nothing has changed for it.
      streamingStoreActions.setStreamingStatus((await deps.engine()?.getStatus()) ?? null);
    } finally {
      endReset();
      streamingStoreActions.setIsLoading(false);
    }
  }

  return {
    startStreaming,
    stopStreaming,
    toggleStreaming,
    resetStreaming,
    clearSource: resetStreaming,
    giveBackSeat: connection.giveBackSeat,
  };
}
