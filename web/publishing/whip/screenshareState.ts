import { atom } from "../../stores/sharedStore";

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

/** `isSeen` tells whether viewers still see what ends. */
export type ShareLifecycle =
  { status: "idle" | "connecting" | "live" } | { status: "stopping"; isSeen: boolean };

export const shareLifecycleAtom = atom<ShareLifecycle>({ status: "idle" });
export const isScreensharePublishingAtom = atom((get) => get(shareLifecycleAtom).status === "connecting");
/** Viewers see it. */
export const isScreensharingAtom = atom((get) => {
  const lifecycle = get(shareLifecycleAtom);
  return "isSeen" in lifecycle ? lifecycle.isSeen : lifecycle.status === "live";
});
export const isScreenshareStoppingAtom = atom((get) => get(shareLifecycleAtom).status === "stopping");

/** The browser's picker is open, which can be in the middle of a share. */
export const isPickingCaptureAtom = atom(false);

/** From the pick until the capture ends, also while it is live. */
export const screenshareCaptureAtom = atom<MediaStream | null>(null);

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
