import { isScreensharingAtom } from "../../publishing/whip/screenshareState";
import { getSocket } from "../../realtime/socket";
import { sharedStore } from "../../stores/sharedStore";
import { toast } from "../../ui/toast";
import { focusScreensharePopup } from "../detached/popupWindow";
import { isDetachedLiveAtom } from "../presenting/detachedPipeline";

/** The detached window, as far as this page has opened one. */
export const launched = {
  /** "outdated": it may still be open, and would share as its URL says, but the protection has changed since. */
  state: "closed" as "closed" | "open" | "outdated",
  /** Missing where the meeting client opened it. */
  handle: null as Window | null,
};

/** The service then tells the window when this page is gone, which it sees by the connection that registered. */
export function registerLaunchedWindow(): void {
  if (launched.state !== "closed") getSocket()?.emit("register-popup");
}

export function closeLaunchedWindow(): void {
  try {
    launched.handle?.close();
  } catch {
    // Out of reach: it closes by itself when it is told.
  }
  launched.state = "closed";
  launched.handle = null;
}

/** Closes the window after a change of protection. A live one closes by itself when its share ends. */
export function retireLaunchedWindow(): void {
  if (launched.handle) {
    if (!sharedStore.get(isDetachedLiveAtom)) closeLaunchedWindow();
  } else if (launched.state === "open") {
    // Out of reach: it closes by itself when it is told, which it can't be without a connection.
    launched.state = "outdated";
  }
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
  launched.state = "closed";
  return false;
}

/** Brings the detached window forward. Returns whether the click is done with that. */
export function focusOpenPopup(): boolean {
  const isOpen = launched.handle ? focusHandle() : focusScreensharePopup();
  // While it shares, nothing can be picked there.
  const isSharing = isOpen ? sharedStore.get(isDetachedLiveAtom) : isSharingScreen();
  if (isSharing) warnAlreadySharing();
  return isOpen || isSharing;
}
