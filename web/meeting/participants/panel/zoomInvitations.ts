import { MixpanelEvent } from "../../../analytics/events";
import { mixpanelService } from "../../../analytics/service";
import { hostCapabilities } from "../../../platform/platform";
import { sendSpecificZoomAppInvitation, sendZoomAppInvitation } from "../../../platform/zoomSdk";
import { userAtom } from "../../../stores/identityState";
import { useAtomValue } from "../../../stores/sharedStore";

function inviteAll(): void {
  sendZoomAppInvitation().then(
    () => mixpanelService.track(MixpanelEvent.MeetingRoomSendParticipantInvitation),
    (error: unknown) => console.error("[MeetingRoom] Failed to send invitation:", error),
  );
}

/** Returns the action, for a signed-in user where participants can be invited. */
export function useInviteAllParticipants(): (() => void) | undefined {
  return useAtomValue(userAtom) && hostCapabilities().canInviteParticipants ? inviteAll : undefined;
}

export async function inviteAwaitingParticipant(participantUUID: string): Promise<void> {
  mixpanelService.track(MixpanelEvent.MeetingRoomInviteAwaitingParticipant, { participantUUID });
  try {
    await sendSpecificZoomAppInvitation({ participantUUIDs: [participantUUID] });
  } catch (error) {
    console.error("[AwaitingParticipantItem] Failed to send invitation:", error);
  }
}
