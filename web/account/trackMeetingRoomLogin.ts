import { MixpanelEvent } from "../analytics/events";
import { mixpanelService } from "../analytics/service";
import type { Platform } from "../platform/platform";

/** The sign-in page of Meet counts its visitors itself, and the desktop app is no meeting room. */
const IS_COUNTED_HERE: Record<Platform, boolean> = {
  zoom: true,
  teams: true,
  web: true,
  meet: false,
  desktop: false,
};

/** A returning visitor whose session is still valid. */
export function trackMeetingRoomLogin(platform: Platform): void {
  if (!IS_COUNTED_HERE[platform]) return;
  mixpanelService.track(MixpanelEvent.MeetingRoomLoginSuccess, { platform, loginType: "oauth" });
  mixpanelService.setUserPropertiesOnce({ hasUsedMeetingRoom: true });
}
