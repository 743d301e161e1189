import { isScreensharingAtom } from "../../publishing/whip/screenshareState";
import { getSocket } from "../../realtime/socket";
import { sharedStore } from "../../stores/sharedStore";
import { toast } from "../../ui/toast";
import { focusScreensharePopup } from "../detached/popupWindow";
import { isDetachedLiveAtom } from "../presenting/detachedPipeline";

/** The detached window, as far as this page has opened one. */
export const launched = {
  isOpen: false,
  /** Missing where the meeting client opened it. */
  handle: null as Window | null,
  /** The protection has changed since the window's URL was built, which tells it how to share. */
  isOutdated: false,
};

/** The service then tells the window when this page is gone, which it sees by the connection that registered. */
export function registerLaunchedWindow(): void {
  if (launched.isOpen) getSocket()?.emit("register-popup", {});
}

export function closeLaunchedWindow(): void {
  try {
    launched.handle?.close();
  } catch {
    // Out of reach: it closes by itself when it is told.
  }
  launched.isOpen = false;
  launched.handle = null;
}

export const isSharingScreen = () =>
  sharedStore.get(isScreensharingAtom) || sharedStore.get(isDetachedLiveAtom);

export function warnAlreadySharing(): void {
  toast.warning(
    "You are already sharing a screen",
    "Use Stop in your meeting to end it, then pick again to change the window.",
  );
}

function focusHandle(): boolean {
  const { handle } = launched;
  try {
    if (handle && !handle.closed) {
      handle.focus();
      return true;
    }
  } catch {
    // It shows another site now.
  }
  launched.handle = null;
  launched.isOpen = false;
  return false;
}

/** Brings the detached window forward. Returns whether the click is done with that. */
export function focusOpenPopup(): boolean {
  if (launched.handle ? focusHandle() : focusScreensharePopup()) return true;
  if (isSharingScreen()) warnAlreadySharing();
  return isSharingScreen();
}
