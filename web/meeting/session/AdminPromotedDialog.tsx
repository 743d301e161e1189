import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { Button } from "../../ui/Button";
import { NoticeDialog } from "../../ui/NoticeDialog";

export function AdminPromotedDialog({ onDismiss }: { onDismiss: () => void }) {
  const confirm = () => {
    mixpanelService.track(MixpanelEvent.MeetingRoomAdminPromotedDismiss);
    onDismiss();
  };
  return (
    <NoticeDialog
      title="You are now an admin"
      body="You can present, pin, draw, and set others as admins."
      widthPx={420}
      onClose={onDismiss}
    >
      <Button onClick={confirm}>OK</Button>
    </NoticeDialog>
  );
}
