import { getDesktopBridge } from "../../platform/getDesktopBridge";
import {
  dismissInterruption,
  dismissLapse,
  showAudienceGone,
  showNotAllowed,
  showPresentingRevoked,
  showStartRefused,
  showStreamLapsed,
  showStreamLost,
  showStreamSuperseded,
} from "../store/streamNotices";
import type { SeatEnd } from "./heldSeat";

const NO_ROOM_TEXT = "No active stream session was found on the server. Try Start Presenting again.";
const UNKNOWN_REFUSAL_TEXT = "Something went wrong. Try Start Presenting again.";

/** Tells the presenter why the presentation has ended. */
export function showSeatEnd({ record, how, reason }: SeatEnd): void {
  const isShare = record.pipeline === "screenshare";
  // The connection can have been closed first, and taken for lost.
  dismissLapse();
  switch (how) {
    case "refused":
      if (reason === "not_allowed") showNotAllowed();
      else if (reason === "audience_gone") showAudienceGone();
      else if (reason === "seat_lost") showStreamLapsed();
      else showStartRefused(reason === "no_video_room" ? NO_ROOM_TEXT : UNKNOWN_REFUSAL_TEXT);
      return;
    case "superseded":
    case "claimed":
      // With a cause, no other presentation has taken its place.
      if (!isShare || reason) showStreamSuperseded(reason);
      else showStreamLost("Another stream took over your presenter seat. Start Presenting again to share.");
      return;
    case "released":
      if (reason === "present-revoked") {
        // A meeting's page tells its participant of every change of their permissions.
        if (getDesktopBridge()) showPresentingRevoked();
      } else if (!reason) {
        // The presenter has stopped it from another window.
        dismissInterruption();
      } else if (isShare) {
        showStreamLost("Your presenter seat was released. Start Presenting again to share.");
      }
  }
}
