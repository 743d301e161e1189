import { mediaAnalyticsSocketHandlers } from "../../analytics/livePublishes";
import { playbackEvents } from "../../realtime/events/playback";
import { streamEvents } from "../../realtime/events/streams";
import { type EventSource, onEvents } from "../../realtime/onEvents";
import { parsePresentationSwitchError } from "../../ui/streamBlockMessage";
import { toast } from "../../ui/toast";

/** Tells analytics whether the service took a new source, and the presenter why not. Returns the unsubscribe function. */
export function followPublishOutcome(source: EventSource): () => void {
  const analytics = mediaAnalyticsSocketHandlers();
  const ends = [
    onEvents(source, playbackEvents.toPage, {
      "playback-error": (error) => {
        analytics["playback-error"](error);
        const message = parsePresentationSwitchError(error);
        if (message) toast.error(message.title, message.body, { group: "playback-error" });
      },
      "dam-source-changed": analytics["dam-source-changed"],
    }),
    onEvents(source, streamEvents.toPage, { "stream-started": analytics["stream-started"] }),
  ];
  return () => {
    for (const end of ends) end();
  };
}
