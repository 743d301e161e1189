import { desktopBridge } from "../../platform/desktopBridge";
import { toast } from "../../ui/toast";
import {
  CONNECTION_LAPSED_TEXT,
  STREAM_LOST_TITLE,
  showPermissionUpdate,
  showStreamSuperseded,
} from "../store/streamNotices";
import type { SeatEnd } from "./heldSeat";

const TITLE = "Couldn’t start presenting";
const REFUSALS: Readonly<Record<string, [title: string, body: string] | undefined>> = {
  seat_lost: [STREAM_LOST_TITLE, CONNECTION_LAPSED_TEXT],
  no_video_room: [TITLE, "No active stream session was found on the server. Try Start Presenting again."],
};
const UNKNOWN_REFUSAL: [string, string] = [TITLE, "Something went wrong. Try Start Presenting again."];

/** Tells the presenter why the presentation has ended. */
export function showSeatEnd({ record, how, reason }: SeatEnd): void {
  const isShare = record.pipeline === "screenshare";
  switch (how) {
    case "refused":
      toast.warning(...(REFUSALS[reason ?? ""] ?? UNKNOWN_REFUSAL));
      return;
    case "superseded":
    case "claimed":
      if (!isShare) showStreamSuperseded(reason);
      else {
        const body = "Another stream took over your presenter seat. Start Presenting again to share.";
        toast.warning(STREAM_LOST_TITLE, body);
      }
      return;
    case "released":
      if (isShare) {
        toast.warning(
          STREAM_LOST_TITLE,
          "Your presenter seat was released. Start Presenting again to share.",
        );
      } else if (reason === "present-revoked" && desktopBridge()) {
        showPermissionUpdate("Present permission revoked");
      }
  }
}
