import { disconnectWebSocket } from "../../realtime/socket";
import { isSeatOfThisMeeting } from "../../streaming/seat/ownSeat";
import { enterMeeting } from "./enterMeeting";

/**
 * "Back" can bring a page back as it was left. It would connect by itself, and what its presenter has started since for
 * the next client would be shown to this one. Returns the function that ends this.
 */
export function enterOnReturn(meetingId: string): () => void {
  const ending = new AbortController();
  const enter = ({ persisted }: PageTransitionEvent) => {
    if (!persisted) return;
    disconnectWebSocket();
    // What was started in this tab is known to its next page only.
    if (isSeatOfThisMeeting()) void enterMeeting(meetingId);
    else window.location.reload();
  };
  window.addEventListener("pageshow", enter, { signal: ending.signal });
  return () => ending.abort();
}
