import { mediaAnalyticsSocketHandlers } from "../../analytics/mediaAnalytics";
import { combineEnds } from "../../lib/combineEnds";
import { playbackEvents } from "../../realtime/events/playback";
import { streamEvents } from "../../realtime/events/streams";
import { hear } from "../../realtime/hear";
import { parsePresentationSwitchError } from "../../ui/streamBlockMessage";
import { toast } from "../../ui/toast";

/** Tells analytics whether the service took a new source, and the presenter why not. Returns the unsubscribe function. */
export function followPublishOutcome(): () => void {
  const analytics = mediaAnalyticsSocketHandlers();
  return combineEnds(
    hear(playbackEvents, {
      "playback-error": (error) => {
        analytics["playback-error"](error);
        const message = parsePresentationSwitchError(error);
        if (message) toast.error(message.title, message.body, { group: "playback-error" });
      },
      "dam-source-changed": analytics["dam-source-changed"],
    }),
    hear(streamEvents, { "stream-started": analytics["stream-started"] }),
  );
}
