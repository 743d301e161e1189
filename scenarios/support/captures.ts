import type { BrowserContext, Page } from "playwright-core";

interface CaptureWindow extends Window {
  captures: { tracks: MediaStreamTrack[]; refuseNext: boolean };
}

/** Keeps an account of what the pages capture, and lets the next pick be cancelled. Call it before they open. */
export async function watchCaptures(context: BrowserContext): Promise<void> {
  await context.addInitScript(() => {
    const captures = { tracks: [] as MediaStreamTrack[], refuseNext: false };
    Object.assign(window, { captures });
    const devices = navigator.mediaDevices;
    const capture = devices?.getDisplayMedia.bind(devices);
    if (!capture) return;
    devices.getDisplayMedia = async (options) => {
      if (captures.refuseNext) {
        captures.refuseNext = false;
        // No person is faster: an immediate refusal is taken for the browser's own.
        await new Promise((resolve) => setTimeout(resolve, 600));
        throw new DOMException("Permission denied", "NotAllowedError");
      }
      const stream = await capture(options);
      captures.tracks.push(...stream.getTracks());
      return stream;
    };
  });
}

/** How many screens, windows and tabs the page records now. */
export const runningCaptures = (page: Page): Promise<number> =>
  page.evaluate(
    () =>
      (window as unknown as CaptureWindow).captures.tracks.filter(
        ({ kind, readyState }) => kind === "video" && readyState === "live",
      ).length,
  );

/** The presenter closes the browser's dialog without a choice. */
export const cancelNextPick = (page: Page): Promise<void> =>
  page.evaluate(() => {
    (window as unknown as CaptureWindow).captures.refuseNext = true;
  });
