import { errorMessage } from "../../lib/errorMessage";
import { isReadable } from "../../media/container/sourceFile";
import { atom, sharedStore } from "../../stores/sharedStore";
import type { FilmStart } from "../../streaming/pipelines/pipeline";
import { SurfacedStreamingError } from "../../streaming/seat/publisherSeat";
import { isStartDeclined } from "../../streaming/streamingErrors";
import { createOwnPresentation, type Own, type OwnPresentationDeps } from "../ownPresentation";
import { FORBIDDEN_CAPTURE_TEXT, isAbort, isDismissedPick, isForbiddenBySystem } from "../screenPicker";
import { GatewaySender, type GatewaySenderDeps, type WebPublisherHost } from "./gatewaySender";

interface SourceView {
  kind: "screen" | "file";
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
  /** Of the last start or pick, until something changes. */
  error: Error | null;
}

export interface WebPublisherDeps
  extends OwnPresentationDeps,
    Omit<GatewaySenderDeps, "host" | "noteHangup"> {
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

function lifecycleOf({ phase, source, roomId }: Own): WebPublisherLifecycle {
  const { capture: previewStream = null, file = null } = source;
  const kind = file ? "file" : "screen";
  const view: SourceView = { kind, file, fileName: file?.name ?? null, previewStream };
  if (phase === "live") return { status: "publishing", roomId: String(roomId), ...view };
  return { status: phase === "ready" ? "preview" : phase, ...view };
}

const asError = (error: unknown) => (error instanceof Error ? error : new Error(errorMessage(error)));

/** Presents captured screens and local files from the browser, in real time. */
export function createWebPublisherController(deps: WebPublisherDeps) {
  const snapshotAtom = atom<WebPublisherSnapshot>({ lifecycle: IDLE, error: null });
  let consumers = 0;
  let host: WebPublisherHost | null = null;
  /** Shown until the presentation that it ends is gone. */
  let hangup: Error | null = null;

  function tellFailure(error: Error): void {
    sharedStore.set(snapshotAtom, (snapshot) => ({ ...snapshot, error }));
    deps.tellFailure(error);
  }

  const own = createOwnPresentation<GatewaySender>({
    ...deps,
    pipeline: "browser",
    kind: "webrtc",
    send(source, use, live) {
      if (!host) throw new Error("No view is left that presents");
      const noteHangup = (error: Error) => {
        hangup = error;
      };
      const senderDeps = { ...deps, tellFailure, noteHangup, host };
      return new GatewaySender(senderDeps, source, use, live?.player?.isLooping());
    },
    tellSourceEnded({ file }) {
      if (file) void isReadable(file).then(deps.tellFileUnreadable);
      else deps.tellCaptureEnded();
    },
    onChange(first) {
      const isEnding = first?.phase === "stopping";
      if (!isEnding && first?.phase !== "live") hangup = null;
      const error = isEnding ? hangup : null;
      sharedStore.set(snapshotAtom, { lifecycle: first ? lifecycleOf(first) : IDLE, error });
    },
  });

  /** Resolves with whether something was picked; what is live, or waits, is left alone until then. */
  async function prepareScreen(onPicked?: () => void): Promise<boolean> {
    if (!host) return false;
    try {
      await own.pick(onPicked);
      return true;
    } catch (error) {
      if (isDismissedPick(error)) return false;
      console.error("[webPublisherController] screen capture failed:", error);
      const isForbidden = isForbiddenBySystem(error);
      tellFailure(isForbidden ? new Error(FORBIDDEN_CAPTURE_TEXT, { cause: error }) : asError(error));
      return false;
    }
  }

  function prepareFile(file: File): void {
    if (host) own.play(file);
  }

  /** A number is where a film starts, in seconds. Never rejects: it tells the presenter what went wrong. */
  async function startPresenting(start?: FilmStart | number, signal?: AbortSignal): Promise<void> {
    const film = typeof start === "number" ? { position: start, isLooping: false } : start;
    try {
      await own.start({ film }, signal);
    } catch (error) {
      const isTold = error instanceof SurfacedStreamingError;
      if (!isTold && !isAbort(error) && !isStartDeclined(error)) tellFailure(asError(error));
    }
  }

  return {
    snapshotAtom,
    getSnapshot: () => sharedStore.get(snapshotAtom),
    subscribe: (listener: () => void) => sharedStore.sub(snapshotAtom, listener),
    /** Nothing is prepared without one. The last consumer takes it away. */
    setHost(next: WebPublisherHost): void {
      host = next;
    },
    /** Returns the unregister function. */
    registerConsumer(): () => void {
      consumers += 1;
      if (consumers > 1) {
        console.warn(
          `[webPublisherController] ${consumers} useWebPublisher consumers are mounted, but the controller is a module singleton — they will share one publisher lifecycle. Mount exactly one.`,
        );
      }
      return () => {
        consumers -= 1;
        if (consumers > 0) return;
        own.disposeOnUnmount();
        host = null;
      };
    },
    /** @public */
    disposeOnUnmount: own.disposeOnUnmount,
    getFilePlayer: () => own.current()?.sender?.player ?? null,
    getOwnedRoomId: () => own.current()?.roomId ?? null,
    getPtsStamping: () => own.current()?.sender?.ptsStamping ?? null,
    prepareScreen,
    prepareFile,
    forget: own.forget,
    startPresenting,
    async startScreenShare(): Promise<void> {
      if (await prepareScreen()) await startPresenting();
    },
    startFilePresentation(file: File): Promise<void> {
      prepareFile(file);
      return startPresenting();
    },
    stop: own.stop,
  };
}
