import { errorMessage } from "../lib/errorMessage";

/** Browsers take captured sound for speech, unless told: they mix it down to one channel and remove steady tones. */
export const CAPTURED_SOUND: MediaTrackConstraints & { restrictOwnAudio: boolean } = {
  echoCancellation: false,
  noiseSuppression: false,
  autoGainControl: false,
  // This page may play the very presentation that it captures.
  restrictOwnAudio: true,
};

/**
 * For a sender of music: Chromium sends stereo at 64 kbit/s, unless told. A packet that repeats the one before it still
 * fits into the network's largest.
 */
export const SOUND_BITRATE = 192_000;

/** Of Chromium alone. */
interface CaptureController {
  setFocusBehavior(behavior: "no-focus-change"): void;
}

/** Nobody closes a picker sooner. */
const FASTEST_PERSON_MS = 500;

export async function captureDisplay(options: DisplayMediaStreamOptions): Promise<MediaStream> {
  const { CaptureController } = window as { CaptureController?: new () => CaptureController };
  const controller = CaptureController && new CaptureController();
  // The browser would show what was picked, and hide the page on which the presenter is about to press Start.
  controller?.setFocusBehavior("no-focus-change");
  const openedAt = performance.now();
  try {
    return await navigator.mediaDevices.getDisplayMedia({ ...options, ...(controller && { controller }) });
  } catch (error) {
    // The views of some meeting clients refuse every capture, with the error of a closed picker.
    if (!isRefusedPick(error) || performance.now() - openedAt > FASTEST_PERSON_MS) throw error;
    throw new Error("The browser offers no screen capture", { cause: error });
  }
}

export const isAbort = (error: unknown) => (error as Error | null)?.name === "AbortError";

/** The operating system doesn't let the browser capture: no picker can change that. */
export const isForbiddenBySystem = (error: unknown) => /denied by system/i.test(errorMessage(error));

/** The presenter closed the picker. */
export const isRefusedPick = (error: unknown) =>
  !isForbiddenBySystem(error) &&
  ((error as Error | null)?.name === "NotAllowedError" || /permission denied/i.test(errorMessage(error)));

export const FORBIDDEN_CAPTURE_TEXT =
  "Your system doesn't let this browser record the screen. Allow it in System Settings > Privacy & Security > Screen & System Audio Recording, then restart the browser.";

/** Something newer took the place of what was picked. */
export const supersededPick = new DOMException("Screen selection was superseded", "AbortError");

/** Nothing to tell. A browser's own "AbortError" says that it couldn't start the capture. */
export const isDismissedPick = (error: unknown) => error === supersededPick || isRefusedPick(error);

export const hasLiveVideo = (capture: MediaStream) =>
  capture.getVideoTracks().some(({ readyState }) => readyState === "live");

export const captureEnded = () => new Error("Screen capture ended before publishing could start");

export function stopCapture(capture: MediaStream): void {
  for (const track of capture.getTracks()) {
    track.onended = null;
    track.stop();
  }
}

/** The browser's picker can't be closed from here. What it captures is dropped once something newer counts. */
export class ScreenPicker {
  private latest = 0;

  constructor(private readonly open: () => Promise<MediaStream>) {}

  /** Rejects with `supersededPick` if something newer counts by then, whatever became of the pick. */
  async pick(): Promise<MediaStream> {
    this.supersede();
    const own = this.latest;
    try {
      const capture = await this.open();
      if (own === this.latest) return capture;
      stopCapture(capture);
    } catch (error) {
      if (own === this.latest) throw error;
    }
    throw supersededPick;
  }

  supersede(): void {
    this.latest += 1;
  }
}
