import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { detectPlatform, Platform } from "../../platform/platform";
import { joinZoomCollaborate, startZoomCollaborate } from "../../platform/zoomSdk";
import {
  clearPluginState,
  setIsZoomCollaborateMode,
  setZoomMeetingId,
  setZoomUserContext,
} from "./zoomState";

/** "You are already in collaborate mode": the context has only come late. */
const isInAlready = (error: unknown) => String((error as { code?: unknown } | null)?.code) === "10086";

/** Zoom refuses the start when somebody else was first. */
async function enterCollaborateMode(): Promise<void> {
  const platform = detectPlatform();
  if (platform !== Platform.ZOOM) return;
  mixpanelService.track(MixpanelEvent.MeetingRoomStartCollaborateMode, { platform });
  try {
    await startZoomCollaborate().catch((error: unknown) => {
      if (isInAlready(error)) return;
      mixpanelService.track(MixpanelEvent.MeetingRoomJoinCollaborateMode, { platform });
      return joinZoomCollaborate();
    });
  } catch (error) {
    if (isInAlready(error)) return;
    mixpanelService.track(MixpanelEvent.MeetingRoomStartCollaborateModeFailed, {
      platform,
      error: String(error),
    });
    throw error;
  }
}

const zoomPluginActions = {
  setIsZoomCollaborateMode,
  setZoomMeetingId,
  enterCollaborateMode,
  clearPluginState,
  setZoomUserContext,
} as const;

export function useZoomPluginState(): typeof zoomPluginActions {
  return zoomPluginActions;
}
