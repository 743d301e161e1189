import { isSeatKeptByHeartbeatAtom, publisherRoomIdAtom } from "../../stores/activityState";
import { sharedStore, useAtomValue } from "../../stores/sharedStore";
import { usePublisherReadyFailedHandler } from "../../streaming/seat/publisherReadyFailed";

/** Ends the file or scene that this page presents once the service has freed its seat, as after a long outage. */
export function useSeatLoss(): void {
  usePublisherReadyFailedHandler({
    enabled: useAtomValue(isSeatKeptByHeartbeatAtom),
    getOwnRoomId: () => sharedStore.get(publisherRoomIdAtom),
    async onCancel() {
      const { streaming } = await import("../../streaming/streaming");
      await streaming.stopStreaming("seat-released");
    },
  });
}
