import { MixpanelEvent } from "../analytics/events";
import { mixpanelService } from "../analytics/service";
import { Platform } from "../platform/platform";

const MEETING_ROOM_PLATFORMS: readonly Platform[] = [Platform.ZOOM, Platform.TEAMS, Platform.WEB];

/** A returning visitor whose session is still valid. */
export function trackMeetingRoomLogin(platform: Platform): void {
  if (!MEETING_ROOM_PLATFORMS.includes(platform)) return;
  mixpanelService.track(MixpanelEvent.MeetingRoomLoginSuccess, { platform, loginType: "oauth" });
  mixpanelService.setUserPropertiesOnce({ hasUsedMeetingRoom: true });
}
