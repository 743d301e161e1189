import { Pin } from "lucide-react";
import { useEffect, useState } from "react";
import { useParams } from "react-router";
import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { browserStorage } from "../../platform/browserStorage";
import { useParticipantsMessages } from "../../realtime/useParticipantsMessages";
import { isPinningAtom } from "../../stores/meetingRoomState";
import { sharedStore, useAtomValue } from "../../stores/sharedStore";
import { ConfirmDialog } from "../../ui/ConfirmDialog";
import { IconButton } from "../../ui/IconButton";
import { Spinner } from "../../ui/Spinner";
import { useMeetingIdentity } from "../session/useMeetingIdentity";
import { showPinFailure } from "../streams/followPin";
import { useMeetingRoomStreams } from "../streams/meetingRoomStreams";

const PIN_CONFIRMATION_DISMISSED_KEY = "pin-confirmation-dismissed";

const isPinConfirmationDismissed = () => browserStorage.read(PIN_CONFIRMATION_DISMISSED_KEY) === "true";

/**
 * Shows a presentation to everybody. It lies in the corner of a tile, which is a Tailwind `group`: whoever only wants to
 * watch presses the eye in its middle.
 */
export function PinButton({ roomId }: { roomId: string }) {
  const { userId: pinnedBy } = useMeetingIdentity();
  const isPinning = useAtomValue(isPinningAtom);
  const [isAsking, setAsking] = useState(false);
  const { setIsPinning } = useMeetingRoomStreams();
  const { id: meetingId } = useParams();
  const { socket, sendMessage } = useParticipantsMessages(meetingId);
  useEffect(() => setIsPinning(false), [setIsPinning]);

  const pin = () => {
    if (sharedStore.get(isPinningAtom)) return;
    if (!socket?.connected) {
      showPinFailure("You are not connected to the meeting.");
      return;
    }
    setIsPinning(true);
    sendMessage("pin-room", { pinnedBy, roomId });
    mixpanelService.track(MixpanelEvent.MeetingRoomPinRoom, { roomId, pinnedBy });
  };

  return (
    <>
      <IconButton
        label="Pin stream for all participants"
        size="lg"
        className="absolute right-2 bottom-2 bg-neutral-1 text-ink opacity-0 group-hover:opacity-100 hover:bg-neutral-3 focus-visible:opacity-100 any-pointer-coarse:opacity-100"
        onClick={() => (isPinConfirmationDismissed() ? pin() : setAsking(true))}
      >
        {isPinning ? <Spinner size={20} aria-hidden /> : <Pin size={20} strokeWidth={1.75} />}
      </IconButton>
      <PinConfirmDialog open={isAsking} onOpenChange={setAsking} onConfirm={pin} />
    </>
  );
}

interface PinConfirmDialogProps {
  open: boolean;
  onOpenChange: (isOpen: boolean) => void;
  onConfirm: () => void;
}

function PinConfirmDialog({ open, onOpenChange, onConfirm }: PinConfirmDialogProps) {
  if (!open) return null;
  return (
    <ConfirmDialog
      onClose={() => onOpenChange(false)}
      config={{
        title: "Show this presentation",
        body: "This will hide the current presentation and change the view for everyone in the meeting.",
        confirmLabel: "OK",
        onDismiss: () => browserStorage.write(PIN_CONFIRMATION_DISMISSED_KEY, "true"),
        onTick: () => mixpanelService.track(MixpanelEvent.MeetingRoomPinConfirmDontShowAgain),
        onConfirm() {
          mixpanelService.track(MixpanelEvent.MeetingRoomPinConfirmDialogConfirm);
          onConfirm();
        },
        onCancel: () => mixpanelService.track(MixpanelEvent.MeetingRoomPinConfirmDialogCancel),
      }}
    />
  );
}
