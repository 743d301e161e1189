import type { LivePublishEndReason } from "../../analytics/livePublishes";
import { getPublishFailureTag, trackPublishFailure } from "../../analytics/publishFailures";
import { delay } from "../../lib/delay";
import { errorMessage } from "../../lib/errorMessage";
import { SurfacedStreamingError } from "../../streaming/seat/publisherSeat";
import { isCrossWorkspaceCancel } from "../../streaming/streamingErrors";
import { followCapture } from "../followCapture";
import { CAPTURED_SOUND, isRefusedPick, ScreenPicker, stopCapture } from "../screenPicker";
import { type PreparedSource, PublishAttempt, type PublishAttemptDeps } from "./publishAttempt";
import { webSourceKind } from "./publishReporting";

const SCREEN_CAPTURE: DisplayMediaStreamOptions = { video: { frameRate: 30 }, audio: CAPTURED_SOUND };

/** A gateway that is silent must not keep the seat: viewers see the last picture as long as that is taken. */
const UNPUBLISH_WAIT_MS = 1_000;

interface SourceView {
  kind: PreparedSource["kind"];
  fileName: string | null;
  /** The capture; null for a file, and while a new pick is open. */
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
  /** Gives the seat up. Returns whether the presenter has been told why the publish ended. */
  loseSeat: () => boolean;
  clearRoomPlayback: (roomId: string) => void;
  /** The event channel is connected. */
  hearsService: () => boolean;
  /** The presentation has ended without the presenter's doing. */
  tellConnectionLost: () => void;
  /** The presentation has ended with its file. */
  tellFileUnreadable: () => void;
}

const IDLE = { status: "idle" } as const;

/** What the publisher holds, in every state; all null while it holds nothing. */
export const webPublisherLifecycleView = (
  lifecycle: WebPublisherLifecycle,
): { [Field in keyof SourceView]: SourceView[Field] | null } =>
  lifecycle.status === "idle" ? { kind: null, fileName: null, previewStream: null } : lifecycle;

export const isWebPublishInFlight = ({ status }: WebPublisherLifecycle) =>
  status === "starting" || status === "publishing";

/** Presents a captured screen or a local file from the browser: preview, start and stop, one source at a time. */
export function createWebPublisherController(deps: WebPublisherDeps) {
  const listeners = new Set<() => void>();
  let snapshot: WebPublisherSnapshot = { lifecycle: IDLE, error: null };
  let consumers = 0;
  let prepared: PreparedSource | null = null;
  let attempt: PublishAttempt | null = null;
  let stopInFlight: Promise<void> | null = null;
  const picker = new ScreenPicker(() => deps.captureScreen(SCREEN_CAPTURE));

  const isLive = () => isWebPublishInFlight(snapshot.lifecycle);

  function update(change: Partial<WebPublisherSnapshot>): void {
    snapshot = { ...snapshot, ...change };
    for (const listener of [...listeners]) listener();
  }

  function releaseSource(): void {
    if (prepared?.kind === "screen") stopCapture(prepared.stream);
    prepared = null;
  }

  function teardown(): void {
    attempt?.dispose();
    attempt = null;
    releaseSource();
  }

  function preview(source: PreparedSource): void {
    teardown();
    prepared = source;
    update({ lifecycle: { status: "preview", ...viewOf(source) }, error: null });
  }

  /**
   * Resolves with whether a capture is in the preview. A live publish goes on until one is picked; `onPicked` runs
   * just before it ends.
   */
  async function prepareScreen(onPicked = () => {}): Promise<boolean> {
    await stopInFlight;
    if (consumers === 0) return false;
    if (snapshot.lifecycle.status === "preview") {
      teardown();
      update({ lifecycle: { status: "preview", kind: "screen", fileName: null, previewStream: null } });
    }
    update({ error: null });

    let stream: MediaStream | null;
    try {
      stream = await picker.pick();
    } catch (error) {
      if (!isRefusedPick(error)) {
        console.error("[webPublisherController] screen capture failed:", error);
        update({ error: asError(error) });
      }
      if (snapshot.lifecycle.status === "preview") update({ lifecycle: IDLE });
      return false;
    }
    if (!stream) return false;
    const isCurrent = picker.watch();
    onPicked();
    await (isLive() ? stop("switch") : stopInFlight);
    const [video] = stream.getVideoTracks();
    if (!isCurrent() || video?.readyState === "ended") {
      stopCapture(stream);
      return false;
    }
    if (video) video.contentHint = "detail";
    followCapture(stream, () => void stop());
    preview({ kind: "screen", stream });
    return true;
  }

  /** A live publish is never replaced by a file. */
  async function prepareFile(file: File): Promise<void> {
    await stopInFlight;
    if (consumers === 0 || isLive()) return;
    picker.supersede();
    preview({ kind: "file", file });
  }

  /** `seekTo` is where a file starts, in seconds. */
  async function startPresenting(seekTo = 0): Promise<void> {
    if (snapshot.lifecycle.status !== "preview" || !prepared) return;
    const source: PreparedSource =
      prepared.kind === "file" ? { kind: "file", file: deps.selectedFile() ?? prepared.file } : prepared;
    const own = new PublishAttempt(deps, source, {
      onError(error) {
        console.error("[webPublisherController] publisher error:", error);
        if (!own.isAborted) update({ error });
      },
      onLost(isClosed) {
        if (own.isAborted) return;
        // The service ends a room with a reason, which the page hears of by itself if it can.
        const isExplained = deps.loseSeat() || (isClosed && deps.hearsService());
        if (!isExplained) deps.tellConnectionLost();
        void stop("connection-lost");
      },
      onUnreadable() {
        if (own.isAborted) return;
        deps.tellFileUnreadable();
        void stop("error");
      },
    });
    attempt = own;
    update({ lifecycle: { status: "starting", ...viewOf(source) } });
    try {
      const roomId = await own.run(seekTo);
      if (!own.isAborted) update({ lifecycle: { status: "publishing", roomId, ...viewOf(source) } });
    } catch (error) {
      // Whoever aborted the start owns the lifecycle.
      if (own.isAborted) return;
      teardown();
      update({ lifecycle: IDLE, error: reportFailure(error, source) });
    }
  }

  /** Resolves when all is torn down. Callers at the same time share one stop. */
  function stop(endReason: LivePublishEndReason = "stop"): Promise<void> {
    const { lifecycle } = snapshot;
    if (stopInFlight || lifecycle.status === "idle") return stopInFlight ?? Promise.resolve();
    const ending = attempt;
    attempt = null;
    ending?.abort({ endReason });
    releaseSource();
    const stopping = takeOffAir(ending).then(() => {
      // An unmount has detached this stop, and a newer state may have begun.
      if (stopInFlight !== stopping) return;
      stopInFlight = null;
      update({ lifecycle: IDLE, error: null });
    });
    stopInFlight = stopping;
    const { kind, fileName, previewStream } = lifecycle;
    update({ lifecycle: { status: "stopping", kind, fileName, previewStream } });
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
    teardown();
    if (isPresenting) deps.loseSeat();
    update({ lifecycle: IDLE, error: null });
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

const viewOf = (source: PreparedSource): SourceView =>
  source.kind === "screen"
    ? { kind: "screen", fileName: null, previewStream: source.stream }
    : { kind: "file", fileName: source.file.name, previewStream: null };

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
