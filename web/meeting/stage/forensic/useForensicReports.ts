import { useEffect } from "react";
import { MixpanelEvent } from "../../../analytics/events";
import { mixpanelService } from "../../../analytics/service";
import { useAtomValue } from "../../../stores/sharedStore";
import type { WatermarkErrorType } from "../WatermarkErrorOverlay";
import { streamWatermarkAtom } from "./forensicWatermarkState";

interface ForensicReportsInput {
  meetingId: string;
  roomId: string;
  errorType: WatermarkErrorType | null;
}

/** Each mark counts once for a room, however often its video comes and goes. */
const served = new Set<string>();
let lastError = "";

export function useForensicReports({ meetingId, roomId, errorType }: ForensicReportsInput): void {
  const { timelineHash, providerWatermarkId } = useAtomValue(streamWatermarkAtom) ?? {};
  useEffect(() => {
    const key = `${meetingId} ${roomId} ${timelineHash}`;
    if (!timelineHash || served.has(key)) return;
    served.add(key);
    mixpanelService.track(MixpanelEvent.MeetingRoomForensicWatermarkServed, {
      meetingId,
      roomId,
      timelineHash,
      watermarkId: providerWatermarkId,
    });
  }, [meetingId, roomId, timelineHash, providerWatermarkId]);

  useEffect(() => {
    const key = `${errorType} ${meetingId}`;
    if (!errorType || key === lastError) return;
    lastError = key;
    mixpanelService.track(MixpanelEvent.MeetingRoomForensicWatermarkError, { roomId: meetingId, errorType });
  }, [errorType, meetingId]);
}
