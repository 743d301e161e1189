import { MixpanelEvent } from "../../../analytics/events";
import { mixpanelService } from "../../../analytics/service";
import { hostCapabilities } from "../../../platform/platform";
import { sendSpecificZoomAppInvitation, sendZoomAppInvitation } from "../../../platform/zoomSdk";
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

export function useInviteAllParticipants() {
  // Zoom is the only client that invites people into its apps.
  return { isZoomPlugin: hostCapabilities().canInviteParticipants, handleInviteAll };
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
