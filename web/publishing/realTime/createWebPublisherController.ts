import { errorMessage } from "../../lib/errorMessage";
import { isReadable } from "../../media/container/sourceFile";
import type { PipelineState } from "../../stores/presentation";
import { atom, sharedStore } from "../../stores/sharedStore";
import type { FilmStart } from "../../streaming/pipelines/pipeline";
import { SurfacedStreamingError } from "../../streaming/seat/publisherSeat";
import { isCrossWorkspaceCancel } from "../../streaming/streamingErrors";
import { createOwnPresentation, type OwnPresentationDeps } from "../ownPresentation";
import { FORBIDDEN_CAPTURE_TEXT, isAbort, isDismissedPick, isForbiddenBySystem } from "../screenPicker";
import { GatewaySender, type GatewaySenderDeps } from "./gatewaySender";

/** What viewers see, will see first, or what waits for its start. */
export interface WebPublisherState {
  phase: PipelineState;
  roomId?: string;
  capture?: MediaStream;
  file?: File;
}

export interface WebPublisherDeps extends OwnPresentationDeps, GatewaySenderDeps {
  /** The presentation has ended with the window, tab or screen that it showed. */
  tellCaptureEnded: () => void;
  /** The presentation has ended with its file; `isReadable` if another part of that can still be read. */
  tellFileUnreadable: (isReadable: boolean) => void;
}

const asError = (error: unknown) => (error instanceof Error ? error : new Error(errorMessage(error)));

/** Presents captured screens and local files from the browser, in real time. */
export function createWebPublisherController(deps: WebPublisherDeps) {
  const stateAtom = atom<WebPublisherState>({ phase: "idle" });
  let consumers = 0;

  const own = createOwnPresentation<GatewaySender>({
    ...deps,
    pipeline: "browser",
    kind: "webrtc",
    send: (source, use, live) => new GatewaySender(deps, source, use, live?.player?.isLooping()),
    tellSourceEnded({ file }) {
      if (file) void isReadable(file).then(deps.tellFileUnreadable);
      else deps.tellCaptureEnded();
    },
    onChange: (first) =>
      sharedStore.set(
        stateAtom,
        first ? { phase: first.phase, roomId: first.roomId, ...first.source } : { phase: "idle" },
      ),
  });

  /** Resolves with whether something was picked; what is live, or waits, is left alone until then. */
  async function prepareScreen(onPicked?: () => void): Promise<boolean> {
    if (consumers === 0) return false;
    try {
      await own.pick(onPicked);
      return true;
    } catch (error) {
      if (isDismissedPick(error)) return false;
      console.error("[webPublisherController] screen capture failed:", error);
      const isForbidden = isForbiddenBySystem(error);
      deps.tellFailure(isForbidden ? new Error(FORBIDDEN_CAPTURE_TEXT, { cause: error }) : asError(error));
      return false;
    }
  }

  function prepareFile(file: File): void {
    if (consumers > 0) own.play(file);
  }

  /** Never rejects: it tells the presenter what went wrong. */
  async function startPresenting(film?: FilmStart, signal?: AbortSignal): Promise<void> {
    try {
      await own.start({ film }, signal);
    } catch (error) {
      const isTold = error instanceof SurfacedStreamingError;
      if (!isTold && !isAbort(error) && !isCrossWorkspaceCancel(error)) deps.tellFailure(asError(error));
    }
  }

  return {
    stateAtom,
    /** Returns the unregister function. Nothing is prepared without a consumer. */
    registerConsumer(): () => void {
      consumers += 1;
      return () => {
        consumers -= 1;
        if (consumers === 0) own.disposeOnUnmount();
      };
    },
    getFilePlayer: () => own.current()?.sender?.player ?? null,
    getPtsStamping: () => own.current()?.sender?.ptsStamping ?? null,
    prepareScreen,
    prepareFile,
    forget: own.forget,
    startPresenting,
    stop: own.stop,
  };
}
