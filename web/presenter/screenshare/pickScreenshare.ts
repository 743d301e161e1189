import { errorMessage } from "../../lib/errorMessage";
import { isDismissedPick } from "../../publishing/screenPicker";
import { screensharePublisher } from "../../publishing/whip/screensharePublisher";
import { isScreensharingAtom, screenshareCaptureAtom } from "../../publishing/whip/screenshareState";
import { shareAudioAtom } from "../../stores/consoleState";
import { selectedSourceAtom } from "../../stores/selectedSource";
import { atom, sharedStore } from "../../stores/sharedStore";
import { SourceType } from "../../stores/vocabulary";
import { deselectSource } from "../../streaming/sources";
import { showPresentedScreenGone, showPresentedWindowClosed } from "../../streaming/store/streamNotices";
import { streaming } from "../../streaming/streaming";
import { WINDOW_CLOSED_TEXT } from "../../ui/appNotFoundMessage";
import { toast } from "../../ui/toast";

export interface BufferedScreenshareLabel {
  /** The application, or the screen. */
  name: string;
  appIcon: string | null;
  isScreen: boolean;
  /** A screen has none. */
  windowTitle?: string;
  isAudioShared: boolean;
}

/** What was chosen in the dialog: the captured stream itself doesn't tell. */
export const bufferedScreenshareLabelAtom = atom<BufferedScreenshareLabel | null>(null);

/** A capture also ends by itself: its window is closed, or the share is ended from elsewhere. */
sharedStore.sub(screenshareCaptureAtom, () => {
  const capture = sharedStore.get(screenshareCaptureAtom);
  // Not sent when the page itself ends the capture.
  capture?.getVideoTracks()[0]?.addEventListener("ended", explainEnd);
  if (!capture) deselectSource(({ type }) => type === SourceType.Screenshare);
});

function explainEnd(): void {
  if (!sharedStore.get(isScreensharingAtom)) return;
  if (sharedStore.get(selectedSourceAtom)?.windowTitle) showPresentedWindowClosed();
  else showPresentedScreenGone();
}

/**
 * Lets the presenter choose a screen or window for a buffered screenshare. While something is presented, the
 * meeting goes over to it at once.
 */
export async function pickScreenshare(): Promise<void> {
  sharedStore.set(bufferedScreenshareLabelAtom, null);
  const isChange = sharedStore.get(screenshareCaptureAtom) !== null;
  try {
    await screensharePublisher.prepare();
  } catch (error) {
    // With a choice made, the browser refuses only what is no longer there.
    if (sharedStore.get(bufferedScreenshareLabelAtom)) {
      toast.error("Screenshare not started", WINDOW_CLOSED_TEXT);
    }
    if (!isDismissedPick(error)) {
      const failure = isChange
        ? "[DesktopContent] buffered screenshare change failed:"
        : "[DesktopContent] buffered screenshare prepare failed:";
      console.error(failure, errorMessage(error));
    }
    return;
  }
  const { name, appIcon, windowTitle, isAudioShared } = sharedStore.get(bufferedScreenshareLabelAtom) ?? {};
  const { success } = await streaming.selectSource({
    type: SourceType.Screenshare,
    screenDisplayName: name ?? "Screenshare",
    icon: appIcon ?? undefined,
    windowTitle,
  });
  // After a refusal, viewers still hear what was live before.
  if (success && isAudioShared !== undefined) sharedStore.set(shareAudioAtom, isAudioShared);
}
