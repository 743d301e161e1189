import { useEffect, useRef } from "react";
import { MixpanelEvent } from "../../../analytics/events";
import { mixpanelService } from "../../../analytics/service";
import type { ParticipantRecord } from "../participantsState";

/** Reports who is listed whenever the number of presenters or viewers has changed. */
export function useParticipantListReports(
  publishers: readonly ParticipantRecord[],
  viewers: readonly ParticipantRecord[],
): void {
  useOnCountChange(viewers.length, () =>
    mixpanelService.track(MixpanelEvent.MeetingRoomListViewersUpdated, {
      totalViewers: viewers.length,
      filteredPublishers: publishers.map(({ id, type, permissionRole, isGuest, streamType }) => ({
        id,
        type,
        permissionRole,
        isGuest,
        streamType,
      })),
    }),
  );
  useOnCountChange(publishers.length, () =>
    mixpanelService.track(MixpanelEvent.MeetingRoomListPublishersUpdated, {
      totalPublishers: publishers.length,
      filteredViewers: viewers.map(({ id, permissionRole, isGuest, deviceType }) => ({
        id,
        permissionRole,
        isGuest,
        deviceType,
      })),
    }),
  );
}

function useOnCountChange(count: number, report: () => void): void {
  const reported = useRef(0);
  useEffect(() => {
    if (count === reported.current) return;
    reported.current = count;
    report();
  });
}
