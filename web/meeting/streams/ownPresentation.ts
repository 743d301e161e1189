import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import type { StreamEntry } from "../../realtime/events/streams";
import { sharedStore } from "../../stores/sharedStore";
import { listedPresentation, ownSeat } from "../../streaming/seat/ownSeat";
import { viewerTotalAtom } from "../participants/participantsState";

/** A presentation that has ended on this page can be listed for a moment, and after an outage. */
export const hasEndedHere = (entry: StreamEntry) => ownSeat.isStopped(listedPresentation(entry));

export function trackOwnStart({ roomId, streamType, sourceApp }: StreamEntry): void {
  mixpanelService.track(MixpanelEvent.MeetingRoomPublisherStreamStarted, {
    publisherRoomId: roomId,
    streamType,
    ...(sourceApp && { sourceApp }),
    viewerCount: sharedStore.get(viewerTotalAtom),
  });
}
