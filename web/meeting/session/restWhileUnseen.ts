import { useEffect, useRef } from "react";
import { hostCapabilities } from "../../platform/platform";
import { comeBack, leaveForNow } from "../../realtime/socket";
import { meetingPermissionsAtom } from "../../stores/meetingRoomState";
import { sharedStore } from "../../stores/sharedStore";
import { startMuted } from "../../stores/viewerSound";

/** Longer than between two films of one review. */
const UNSEEN_MS = 3 * 60_000;

/** What somebody presents is shown in the meetings that they have open. A meeting client closes its page by itself. */
const isNeededUnseen = () =>
  sharedStore.get(meetingPermissionsAtom).canPresent || hostCapabilities().isMeetingClient;

/**
 * For as long as nothing is presented: a viewer's tab that nobody looks at leaves the meeting, and is back once somebody
 * does. It may have been forgotten, and would show and play what the next client sees. Returns the function that ends this.
 */
export function restWhileUnseen(): () => void {
  const ended = new AbortController();
  let timer: ReturnType<typeof setTimeout> | undefined;
  const leave = () => {
    if (isNeededUnseen()) return;
    leaveForNow();
    startMuted();
  };
  const follow = () => {
    clearTimeout(timer);
    if (!document.hidden) comeBack();
    else timer = setTimeout(leave, UNSEEN_MS);
  };
  document.addEventListener("visibilitychange", follow, { signal: ended.signal });
  follow();
  return () => {
    ended.abort();
    clearTimeout(timer);
  };
}

/** Whoever came early has seen nothing yet, and waits for it. */
export function useRestAfterwards(isShown: boolean): void {
  const wasShown = useRef(false);
  useEffect(() => {
    if (!isShown) return wasShown.current ? restWhileUnseen() : undefined;
    wasShown.current = true;
  }, [isShown]);
}
