import { atom, sharedStore } from "../../stores/sharedStore";
import type { Own } from "../ownPresentation";

/* What the screens show of this page's buffered screenshare. Written by the publisher. */

export const ENTIRE_SCREEN_LABEL = "Entire screen";

const SURFACE_LABELS: Readonly<Record<string, string>> = {
  monitor: ENTIRE_SCREEN_LABEL,
  window: "Window",
  browser: "Browser tab",
};

/** What kind of thing is captured; null where the browser doesn't say. */
export function displaySurfaceLabel(capture: MediaStream | null | undefined): string | null {
  const surface = capture?.getVideoTracks()[0]?.getSettings().displaySurface;
  return SURFACE_LABELS[surface ?? ""] ?? null;
}

/** `first` is what viewers see, or will see first; `latest` was picked last. */
export const ownShareAtom = atom<{ first?: Own; latest?: Own }>({});
/** What was picked last may still wait for its seat, while viewers see the screen. */
export const isEntireScreenSharedAtom = atom((get) => {
  const { first, latest } = get(ownShareAtom);
  return [first, latest].some((own) => displaySurfaceLabel(own?.source.capture) === ENTIRE_SCREEN_LABEL);
});
export const isScreensharePublishingAtom = atom((get) => get(ownShareAtom).first?.phase === "starting");
/** Viewers see it, also while it ends. */
export const isScreensharingAtom = atom((get) => get(ownShareAtom).first?.isSeen === true);
export const isScreenshareStoppingAtom = atom((get) => get(ownShareAtom).first?.phase === "stopping");

/** What was picked last takes the place of the share that viewers see. */
export const isReplacingCaptureAtom = atom((get) => {
  const { first, latest } = get(ownShareAtom);
  return first !== latest && first?.isSeen === true && latest?.phase === "starting";
});

/** The browser's picker is open, which can be in the middle of a share. */
export const isPickingCaptureAtom = atom(false);

/** From the pick until the capture ends, also while it is live. */
export const screenshareCaptureAtom = atom((get) => get(ownShareAtom).latest?.source.capture ?? null);

/** What the page's one share holds, for whoever only looks. @public */
export const whipPublisherState = {
  get capture(): MediaStream | null {
    return sharedStore.get(screenshareCaptureAtom);
  },
  /** Known while it holds the seat. */
  get ownRoomId(): string | null {
    return sharedStore.get(ownShareAtom).first?.roomId ?? null;
  },
};

export const screensharePreviewStreamAtom = atom((get) =>
  get(isScreensharingAtom) ? null : get(screenshareCaptureAtom),
);
export const captureLabelAtom = atom((get) => displaySurfaceLabel(get(screenshareCaptureAtom)));
export const captureHasAudioAtom = atom((get) =>
  Boolean(
    get(screenshareCaptureAtom)
      ?.getAudioTracks()
      .some(({ readyState }) => readyState === "live"),
  ),
);

/** The service protects the live share with DRM. */
export const screenshareDrmActiveAtom = atom(false);
