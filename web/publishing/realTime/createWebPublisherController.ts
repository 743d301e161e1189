import type { LivePublishEndReason } from "../../analytics/livePublishes";
import { getPublishFailureTag, trackPublishFailure } from "../../analytics/publishFailures";
import { delay } from "../../lib/delay";
import { errorMessage } from "../../lib/errorMessage";
import { isReadable } from "../../media/container/sourceFile";
import type { FilmStart } from "../../streaming/pipelines/pipeline";
import { SurfacedStreamingError } from "../../streaming/seat/publisherSeat";
import { isCrossWorkspaceCancel } from "../../streaming/streamingErrors";
import { filePositions } from "../filePlayer/filePositions";
import { followCapture } from "../followCapture";
import {
  CAPTURED_SOUND,
  FORBIDDEN_CAPTURE_TEXT,
  isCaptureKept,
  isForbiddenBySystem,
  isRefusedPick,
  ScreenPicker,
  stopCapture,
} from "../screenPicker";
import { type PreparedSource, PublishAttempt, type PublishAttemptDeps } from "./publishAttempt";
import { webSourceKind } from "./publishReporting";

/** H.264 encoders refuse the full size of a 5K screen. */
const SCREEN_CAPTURE: DisplayMediaStreamOptions = {
  video: { frameRate: 30, width: { max: 3840 }, height: { max: 2160 } },
  audio: CAPTURED_SOUND,
};

/** A gateway that is silent must not keep the seat: viewers see the last picture as long as that is taken. */
const UNPUBLISH_WAIT_MS = 1_000;

interface SourceView {
  kind: PreparedSource["kind"];
  file: File | null;
  fileName: string | null;
  /** The capture; null for a file. */
  previewStream: MediaStream | null;
}

export type WebPublisherLifecycle =
  | { status: "idle" }
  | ({ status: "preview" | "starting" | "stopping" } & SourceView)
  | ({ status: "publishing"; roomId: string } & SourceView);

export interface WebPublisherSnapshot {
  lifecycle: WebPublisherLifecycle;
  error: Error | null;
}

export interface WebPublisherDeps extends PublishAttemptDeps {
  captureScreen: (options: DisplayMediaStreamOptions) => Promise<MediaStream>;
  /** The file that is selected in the list now, which may have changed since the preview. */
  selectedFile: () => File | undefined;
  /** Releases the seat if the page still holds it. Never rejects. */
  giveBackSeat: (roomId: string) => Promise<unknown>;
  /** Something of this page is live. */
  holdsSeat: () => boolean;
  /** The video has broken off. Runs `act` unless something else takes its place. */
  whenLost: (act: () => void) => void;
  /** Gives the seat up. Returns whether the presenter has been told why the publish ended. */
  loseSeat: () => boolean;
  clearRoomPlayback: (roomId: string) => void;
  /** The event channel is connected. */
  hearsService: () => boolean;
  /** The presentation has ended without the presenter's doing. */
  tellConnectionLost: () => void;
  /** The presentation has ended with the window, tab or screen that it showed. */
  tellCaptureEnded: () => void;
  /** The presentation has ended with its file; `isReadable` if another part of that can still be read. */
  tellFileUnreadable: (isReadable: boolean) => void;
}

const IDLE = { status: "idle" } as const;

/** What the publisher holds, in every state; all null while it holds nothing. */
export const webPublisherLifecycleView = (
  lifecycle: WebPublisherLifecycle,
): { [Field in keyof SourceView]: SourceView[Field] | null } =>
  lifecycle.status === "idle" ? { kind: null, file: null, fileName: null, previewStream: null } : lifecycle;

export const isWebPublishInFlight = ({ status }: WebPublisherLifecycle) =>
  status === "starting" || status === "publishing";

/** Presents captured screens and local files from the browser. What is live ends once the next one has its seat. */
export function createWebPublisherController(deps: WebPublisherDeps) {
  const listeners = new Set<() => void>();
  let snapshot: WebPublisherSnapshot = { lifecycle: IDLE, error: null };
  let consumers = 0;
  /** Waits for its start. */
  let prepared: PreparedSource | null = null;
  /** Has the seat, or waits for it while nothing of this publisher is live. */
  let attempt: PublishAttempt | null = null;
  /** Waits for its seat while `attempt` is live. */
  let next: PublishAttempt | null = null;
  let stopInFlight: Promise<void> | null = null;
  const picker = new ScreenPicker(() => deps.captureScreen(SCREEN_CAPTURE));

  function update(change: Partial<WebPublisherSnapshot>): void {
    snapshot = { ...snapshot, ...change };
    for (const listener of [...listeners]) listener();
  }

  /** What is shown while nothing is live here. */
  const waiting = (): WebPublisherLifecycle => (prepared ? { status: "preview", ...viewOf(prepared) } : IDLE);

  function choose(source: PreparedSource | null, error: Error | null = null): void {
    if (prepared && prepared !== source) releaseSource(prepared);
    prepared = source;
    update(attempt || stopInFlight ? { error } : { lifecycle: waiting(), error });
  }

  function teardown(ended: PublishAttempt | null): void {
    if (!ended) return;
    ended.dispose();
    releaseSource(ended.source);
  }

  /** Another presentation of this page has the seat. */
  function makeWay(ended: PublishAttempt): void {
    if (ended.roomId && ended.source.kind === "file") deps.clearRoomPlayback(ended.roomId);
    ended.abort({ endReason: "switch" });
    teardown(ended);
    if (attempt !== ended) return;
    attempt = next;
    next = null;
    update({ lifecycle: attempt ? { status: "starting", ...viewOf(attempt.source) } : waiting() });
  }

  function endWithCapture(source: PreparedSource): void {
    if (source === prepared) choose(null);
    else if (source === next?.source) callOff(next);
    else if (source === attempt?.source) {
      if (snapshot.lifecycle.status === "publishing") deps.tellCaptureEnded();
      void stop();
    }
  }

  /** Resolves with whether something was picked; what is live, or waits, is left alone until then. */
  async function prepareScreen(onPicked = () => {}): Promise<boolean> {
    await stopInFlight;
    if (consumers === 0) return false;
    let stream: MediaStream | null;
    try {
      stream = await picker.pick();
    } catch (error) {
      if (!isRefusedPick(error)) {
        console.error("[webPublisherController] screen capture failed:", error);
        const isForbidden = isForbiddenBySystem(error);
        update({ error: isForbidden ? new Error(FORBIDDEN_CAPTURE_TEXT, { cause: error }) : asError(error) });
      }
      return false;
    }
    if (!stream) return false;
    const isCurrent = picker.watch();
    onPicked();
    await stopInFlight;
    const [video] = stream.getVideoTracks();
    if (!isCurrent() || video?.readyState === "ended") {
      stopCapture(stream);
      return false;
    }
    if (video) video.contentHint = "detail";
    const source: PreparedSource = { kind: "screen", stream };
    followCapture(stream, () => endWithCapture(source));
    choose(source);
    return true;
  }

  async function prepareFile(file: File): Promise<void> {
    await stopInFlight;
    if (consumers === 0 || (prepared?.kind === "file" && prepared.file === file)) return;
    picker.supersede();
    choose({ kind: "file", file });
  }

  /** It has no seat yet: whoever takes or frees one ends a publish that has. */
  function callOff(own: PublishAttempt, reason?: unknown): void {
    if (own.isAborted || own.roomId) return;
    own.abort({ endReason: "stop" }, reason);
    teardown(own);
    if (next === own) next = null;
    if (attempt !== own) return;
    attempt = null;
    update({ lifecycle: waiting() });
  }

  /**
   * If nothing was live, a source that can't be sent waits for the next start.
   */
  async function startPresenting(film?: FilmStart, signal?: AbortSignal): Promise<void> {
    const { status } = snapshot.lifecycle;
    if (!prepared || next || status === "starting" || status === "stopping") return;
    const source: PreparedSource =
      prepared.kind === "file" ? { kind: "file", file: deps.selectedFile() ?? prepared.file } : prepared;
    const own: PublishAttempt = new PublishAttempt(deps, source, {
      onError(error) {
        console.error("[webPublisherController] publisher error:", error);
        if (!own.isAborted) update({ error });
      },
      onLost: (isClosed) =>
        // The service ends the former room before this page knows that it has the next one.
        deps.whenLost(() => {
          if (own.isAborted) return;
          // The service ends a room with a reason, which the page hears of by itself if it can.
          const isExplained = deps.loseSeat() || (isClosed && deps.hearsService());
          if (!isExplained) deps.tellConnectionLost();
          // What the service has ended on purpose may go on elsewhere.
          void stop("connection-lost", !isExplained);
        }),
      onUnreadable() {
        if (own.isAborted) return;
        if (own !== attempt) return callOff(own);
        if (source.kind === "file") void isReadable(source.file).then(deps.tellFileUnreadable);
        void stop("error");
      },
      onReplaced: () => makeWay(own),
    });
    prepared = null;
    const isAfterLoop = attempt?.player?.isLooping();
    if (attempt) next = own;
    else {
      attempt = own;
      update({ lifecycle: { status: "starting", ...viewOf(source) } });
    }
    signal?.addEventListener("abort", () => callOff(own, signal.reason));
    try {
      const roomId = await own.run(film, isAfterLoop);
      if (!own.isAborted) update({ lifecycle: { status: "publishing", roomId, ...viewOf(source) } });
    } catch (error) {
      // Whoever aborted the start owns the lifecycle.
      if (own.isAborted) return;
      own.dispose();
      const failure = reportFailure(error, source);
      if (next === own) next = null;
      if (attempt === own) attempt = null;
      if (!own.roomId && deps.holdsSeat()) {
        // The seat was refused, or the source can't be opened: what is live goes on, here or in another pipeline.
        releaseSource(source);
        update(attempt ? { error: failure } : { lifecycle: waiting(), error: failure });
        return;
      }
      // What was picked meanwhile has taken its place.
      if (prepared) releaseSource(source);
      const isStartable = source.kind === "file" || isCapturing(source);
      choose(prepared ?? (isStartable ? source : null), failure);
    }
  }

  /** Resolves when all is torn down. Callers at the same time share one stop. */
  function stop(
    endReason: LivePublishEndReason = "stop",
    keepsCapture = isCaptureKept(endReason),
  ): Promise<void> {
    const { lifecycle } = snapshot;
    if (stopInFlight || lifecycle.status === "idle") return stopInFlight ?? Promise.resolve();
    const ending = attempt;
    attempt = null;
    const player = ending?.roomId ? ending.player : null;
    if (player) filePositions.set(player.file, endReason === "stop" ? 0 : player.getCurrentTime());
    if (next) callOff(next);
    if (prepared) releaseSource(prepared);
    prepared = ending && keepsCapture && isCapturing(ending.source) ? ending.source : null;
    ending?.abort({ endReason });
    if (ending && ending.source !== prepared) releaseSource(ending.source);
    const stopping = takeOffAir(ending).then(() => {
      // An unmount has detached this stop, and a newer state may have begun.
      if (stopInFlight !== stopping) return;
      stopInFlight = null;
      update({ lifecycle: waiting(), error: null });
    });
    stopInFlight = stopping;
    const { kind, file, fileName, previewStream } = lifecycle;
    update({ lifecycle: { status: "stopping", kind, file, fileName, previewStream } });
    return stopping;
  }

  async function takeOffAir(ending: PublishAttempt | null): Promise<void> {
    if (!ending) return;
    const { roomId, source } = ending;
    try {
      if (roomId && source.kind === "file") deps.clearRoomPlayback(roomId);
      await Promise.race([ending.unpublish(), delay(UNPUBLISH_WAIT_MS)]);
    } catch (error) {
      console.warn("[webPublisherController] unpublish failed during stop:", error);
    }
    try {
      ending.dispose();
    } catch (error) {
      console.error("[webPublisherController] stop failed mid-teardown:", error);
    }
    if (roomId) await deps.giveBackSeat(roomId);
  }

  function disposeOnUnmount(): void {
    const isPresenting = Boolean(attempt?.roomId);
    picker.supersede();
    stopInFlight = null;
    for (const own of [next, attempt]) teardown(own);
    next = null;
    attempt = null;
    choose(null);
    if (isPresenting) deps.loseSeat();
  }

  return {
    getSnapshot: () => snapshot,
    subscribe(listener: () => void): () => void {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    /** Returns the unregister function. Nothing is prepared without a consumer. */
    registerConsumer(): () => void {
      consumers += 1;
      if (consumers > 1) {
        console.warn(
          `[webPublisherController] ${consumers} useWebPublisher consumers are mounted, but the controller is a module singleton — they will share one publisher lifecycle. Mount exactly one.`,
        );
      }
      return () => {
        consumers -= 1;
        if (consumers === 0) disposeOnUnmount();
      };
    },
    getFilePlayer: () => attempt?.player ?? null,
    getOwnedRoomId: () => attempt?.roomId ?? null,
    getPtsStamping: () => attempt?.ptsStamping ?? null,
    prepareScreen,
    prepareFile,
    /** Drops what waits for its start. What is live goes on. */
    forget: () => choose(null),
    startPresenting,
    async startScreenShare(): Promise<void> {
      if (await prepareScreen()) await startPresenting();
    },
    async startFilePresentation(file: File): Promise<void> {
      await prepareFile(file);
      await startPresenting();
    },
    stop,
    reportUnload: () => attempt?.endReporting({ endReason: "unload", unloading: true }),
  };
}

const isCapturing = (source: PreparedSource) =>
  source.kind === "screen" && source.stream.getVideoTracks()[0]?.readyState !== "ended";

function releaseSource(source: PreparedSource): void {
  if (source.kind === "screen") stopCapture(source.stream);
}

const viewOf = (source: PreparedSource): SourceView =>
  source.kind === "screen"
    ? { kind: "screen", file: null, fileName: null, previewStream: source.stream }
    : { kind: "file", file: source.file, fileName: source.file.name, previewStream: null };

const asError = (error: unknown) => (error instanceof Error ? error : new Error(errorMessage(error)));

/** Returns the error to show; null when the presenter has declined, or has been told already. */
function reportFailure(error: unknown, { kind }: PreparedSource): Error | null {
  console.error("[webPublisherController] publish failed:", error);
  if (isCrossWorkspaceCancel(error) || error instanceof SurfacedStreamingError) return null;
  trackPublishFailure({
    pipeline: "webrtc",
    sourceKind: webSourceKind(kind === "file"),
    errorMessage: errorMessage(error),
    stage: "publish",
    ...getPublishFailureTag(error),
  });
  return asError(error);
}
