import { isFiniteNumber, roundTo } from "../lib/numbers";
import { MixpanelEvent } from "./events";
import { mixpanelService } from "./service";

const EVENTS = {
  play: MixpanelEvent.PreviewPlay,
  pause: MixpanelEvent.PreviewPause,
  seek: MixpanelEvent.PreviewSeek,
};

/** Tracks what a presenter does with the controls of their own preview. Times are in seconds. */
export function trackPreviewAction(
  action: keyof typeof EVENTS,
  surface: "desktop" | "web",
  { mediaTime, seekTarget }: { mediaTime?: number | null; seekTarget?: number } = {},
): void {
  const rounded = (seconds: unknown) => (isFiniteNumber(seconds) ? roundTo(seconds, 3) : null);
  mixpanelService.track(EVENTS[action], {
    surface,
    mediaTime: rounded(mediaTime),
    ...(action === "seek" && { seekTarget: rounded(seekTarget) }),
  });
}
