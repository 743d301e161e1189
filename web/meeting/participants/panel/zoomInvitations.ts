import { MixpanelEvent } from "../../../analytics/events";
import { mixpanelService } from "../../../analytics/service";
import { hostCapabilities } from "../../../platform/platform";
import { sendSpecificZoomAppInvitation, sendZoomAppInvitation } from "../../../platform/zoomSdk";
import { userAtom } from "../../../stores/identityState";
import { useAtomValue } from "../../../stores/sharedStore";
import { toast } from "../../../ui/toast";

const NOTICE = { group: "zoom-invitation" };

function showRefusal(): void {
  toast.error(
    "Zoom didn't send the invitation",
    "The host may have restricted the chat. Ask people to open Quorvane from Apps in Zoom.",
    NOTICE,
  );
}

function handleInviteAll(): void {
  sendZoomAppInvitation().then(
    () => {
      toast.info("Everybody in the Zoom meeting is invited", NOTICE);
      mixpanelService.track(MixpanelEvent.MeetingRoomSendParticipantInvitation);
    },
    (error: unknown) => {
      console.error("[MeetingRoom] Failed to send invitation:", error);
      showRefusal();
    },
  );
}

/** Returns the action, for a signed-in user where participants can be invited. */
export function useInviteAllParticipants(): (() => void) | undefined {
  return useAtomValue(userAtom) && hostCapabilities().canInviteParticipants ? handleInviteAll : undefined;
}

export async function inviteAwaitingParticipant(participantUUID: string): Promise<void> {
  mixpanelService.track(MixpanelEvent.MeetingRoomInviteAwaitingParticipant, { participantUUID });
  try {
    await sendSpecificZoomAppInvitation({ participantUUIDs: [participantUUID] });
    toast.info("Invitation sent", NOTICE);
  } catch (error) {
    console.error("[AwaitingParticipantItem] Failed to send invitation:", error);
    showRefusal();
  }
}
