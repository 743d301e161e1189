import { normalizeEndReason } from "../../analytics/mediaAnalytics";
import type { SelectedSource } from "../../stores/selectedSource";
import { sharedStore } from "../../stores/sharedStore";
import type { HeldSeat } from "../../streaming/seat/heldSeat";
import { isStartDeclined } from "../../streaming/streamingErrors";
import { createOwnPresentation, type OwnPresentationDeps } from "../ownPresentation";
import { MediaServerSender, type MediaServerSenderDeps } from "./mediaServerSender";
import { ownShareAtom } from "./screenshareState";

export interface ScreensharePublisherDeps extends OwnPresentationDeps, MediaServerSenderDeps {
  held: OwnPresentationDeps["held"] & Pick<HeldSeat, "isOwnRoom">;
  /** The presentation has ended with the window, tab or screen that it showed. */
  tellCaptureEnded: () => void;
}

/** Shares screens, windows and tabs of this page through the media server. */
export function createScreensharePublisher(deps: ScreensharePublisherDeps) {
  const own = createOwnPresentation({
    ...deps,
    pipeline: "screenshare",
    kind: "screenshare",
    send: (source, use) => new MediaServerSender(deps, source, use),
    tellSourceEnded: deps.tellCaptureEnded,
    onChange: (first, latest) => sharedStore.set(ownShareAtom, { first, latest }),
  });

  /** A capture that waits for its start. A share is ended by the record of its seat. */
  function letGo(logText: string): void {
    if (sharedStore.get(ownShareAtom).first?.phase !== "ready") return;
    console.warn(logText);
    own.forget();
  }

  return {
    prepare: (onPicked?: () => void): Promise<MediaStream> =>
      own.pick(() => {
        if (sharedStore.get(ownShareAtom).latest?.phase === "ready")
          console.warn("[WhipScreenshare] replacing a capture that was still live — stopping it");
        onPicked?.();
      }),
    /**
     * Goes live with the capture. Resolves without a share when the user keeps a stream in another workspace. `selected` is
     * what was selected for it, in the console.
     */
    async publish(selected?: SelectedSource, signal?: AbortSignal): Promise<void> {
      if (!sharedStore.get(ownShareAtom).first)
        throw new Error("No screen capture to publish — pick a window first");
      await own.start({ selected }, signal).catch((error: unknown) => {
        if (!isStartDeclined(error)) throw error;
      });
    },
    stop: (reason?: string) => own.stop(normalizeEndReason(reason, "stop")),
    forget: own.forget,
    letGo,
    /** This account is live in the room, which replaces what this page is about to share. */
    noteOwnStart(roomId: string): void {
      if (deps.held.isOwnRoom(roomId)) return;
      letGo("[WhipScreenshare] this user started publishing elsewhere — releasing our capture");
    },
  };
}
