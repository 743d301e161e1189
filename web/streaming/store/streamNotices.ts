import { Ban } from "lucide-react";
import { createElement } from "react";
import type * as z from "zod/mini";
import type { streamEvents } from "../../realtime/events/streams";
import { SEAT_LIFE_MS } from "../../stores/serviceDelays";
import { sharedStore } from "../../stores/sharedStore";
import { WINDOW_CLOSED_TEXT } from "../../ui/appNotFoundMessage";
import { getStreamBlockMessage } from "../../ui/streamBlockMessage";
import { toast } from "../../ui/toast";
import { isRestartOverdue } from "./recentPresenter";
import { isChoiceDueAtom } from "./streamingState";

type Notice<Name extends keyof typeof streamEvents.toPage> = z.output<(typeof streamEvents.toPage)[Name]>;

/**
 * Whoever presents another program's window doesn't look at this page: the latest notice stays until the presentation
 * is back, or the next one starts.
 */
export const INTERRUPTION = { group: "stream-connection", autoClose: false } as const;

export const START_AGAIN_TEXT = "Press Start presenting to try again.";
export const START_FAILED_TITLE = "Couldn’t start presenting";

/** Nothing is selected then: it could be the last client's. */
const CHOOSE_NEXT_TEXT = "Choose what to present next.";

/** Of its own, as it is void once another page of the presenter presents again. */
const LAPSE_GROUP = "stream-lapsed";

export const dismissLapse = () => toast.dismiss(LAPSE_GROUP);
const SEAT_KEPT_GROUP = "seat-kept";
const PERMISSION_GROUP = "permission-update";

export function dismissInterruption(): void {
  toast.dismiss(INTERRUPTION.group);
  toast.dismiss(SEAT_KEPT_GROUP);
  toast.dismiss(PERMISSION_GROUP);
  dismissLapse();
}
export const showStreamDisconnected = (why: string) =>
  toast.error(`Stream disconnected: ${why}`, INTERRUPTION);
export const showStreamReconnected = () =>
  toast.info("Stream reconnected successfully", { group: INTERRUPTION.group });
export const showStreamLost = (body: string, group: string = INTERRUPTION.group) =>
  toast.warning("Your stream stopped reaching the meeting", body, { ...INTERRUPTION, group });
export function showStreamLapsed(): void {
  toast.dismiss(INTERRUPTION.group);
  showStreamLost(
    isRestartOverdue() && sharedStore.get(isChoiceDueAtom)
      ? `The connection to the server lapsed. ${CHOOSE_NEXT_TEXT}`
      : "The connection to the server lapsed. Start Presenting again to restore it.",
    LAPSE_GROUP,
  );
}

/** Beside the notice that says why the presentation ended. */
export const showSeatKept = () =>
  toast.error("The picture has stopped", "Viewers may still see you as live for half a minute.", {
    group: SEAT_KEPT_GROUP,
    autoClose: SEAT_LIFE_MS,
  });

/** The page's process has ended, and the desktop app has loaded the page anew. */
export const showPageCrashed = () => showStreamLost("The app had to start anew. Start presenting again.");

/** Comes some time after Start, once the service has refused it again and again. */
export const showStartRefused = (body: string) => toast.warning(START_FAILED_TITLE, body, INTERRUPTION);

const showStopped = (why: string) => toast.warning("Stream stopped", why, INTERRUPTION);

/** The presentation ends with its window, which can be closed by a crash of its program. */
export const showPresentedWindowClosed = () => showStopped(WINDOW_CLOSED_TEXT);
export const showPresentedScreenGone = () =>
  showStopped("This screen was disconnected. Pick a different one to present.");
export const showPresentedPremiereGone = () =>
  showStopped("Premiere Pro's output ended. Once it is back, press Present Premiere again.");

/** A browser doesn't say which of them it was. */
export const showPresentedCaptureEnded = () =>
  showStopped("What you shared was closed, or its sharing was stopped in the browser.");

export const showPresentedFileRemoved = () =>
  showStopped("This file has been removed. Add it again to present it.");
export const showPresentedFileUnreadable = (isReadable: boolean) =>
  showStopped(
    isReadable
      ? "The rest of this file couldn't be played. Pick it again, or export it again if it stops at the same place."
      : "This file was changed, moved or disconnected while you presented it. Pick it again.",
  );

export const showAudienceGone = () =>
  showStopped(
    sharedStore.get(isChoiceDueAtom)
      ? `Everybody had left. ${CHOOSE_NEXT_TEXT}`
      : "Everybody had left. Press Start presenting to show it again.",
  );

export function showStreamSuperseded(reason: string | null | undefined): void {
  showStopped(
    reason === "meeting-disconnected"
      ? "Your stream was stopped because you left the meeting."
      : "Your stream was stopped because you started streaming from another device.",
  );
}

const BLOCKED_GROUP = "stream-blocked";

/** No open meeting may see it. */
export function showNotAllowed(): void {
  toast.dismiss(BLOCKED_GROUP);
  toast.error(
    "Permissions denied",
    "Ask an admin of the meeting to let you present. Then press Start presenting again.",
    INTERRUPTION,
  );
}

export function showStreamBlocked({ code, reason, message }: Notice<"stream-blocked">): void {
  const { title, body } = code
    ? getStreamBlockMessage(code, { reason: reason ?? undefined })
    : { title: "Permissions denied", body: message ?? "Ask an admin of the meeting to let you present." };
  const customIcon = createElement(Ban, { size: 20, strokeWidth: 1.75, className: "text-danger" });
  toast.error(title, body, { group: BLOCKED_GROUP, customIcon });
}

export const showPermissionUpdate = (text: string) =>
  toast.info("Permission Update", text, { group: PERMISSION_GROUP });

/** For the console, where it ends the presentation. The connection can have been closed first, and taken for lost. */
export function showPresentingRevoked(): void {
  toast.dismiss(INTERRUPTION.group);
  toast.info(
    "Permission Update",
    "Present permission revoked\nAsk an admin of the meeting to give it back.",
    { group: PERMISSION_GROUP, autoClose: false },
  );
}

/** For a failed upload whose file this page no longer has. */
export const askToReAddFile = (fileName: string) =>
  toast.info(`Re-add "${fileName}" to try again.`, { group: "retry-upload" });

export const showUnsupportedFile = (fileName: string) =>
  toast.error(`Unsupported file type: ${fileName}`, "Choose a video, or export it as MP4.", {
    group: "unsupported-file",
  });
