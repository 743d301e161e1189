import { useEffect, useState } from "react";
import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { tabStorage } from "../../platform/browserStorage";
import { Button } from "../../ui/Button";
import { NoticeDialog } from "../../ui/NoticeDialog";

const shownKey = (meetingId: string) => `guestWelcomeShown:${meetingId}`;

/** Shown once per meeting and tab. */
export function GuestWelcomeDialog({ meetingId }: { meetingId: string }) {
  const [isOpen, setIsOpen] = useState(() => tabStorage.read(shownKey(meetingId)) === null);

  useEffect(() => {
    if (isOpen) mixpanelService.track(MixpanelEvent.MeetingRoomGuestWelcomeShown);
  }, [isOpen]);

  if (!isOpen) return null;
  const close = () => {
    tabStorage.write(shownKey(meetingId), "1");
    setIsOpen(false);
  };
  const confirm = () => {
    mixpanelService.track(MixpanelEvent.MeetingRoomGuestWelcomeDismiss);
    close();
  };
  return (
    <NoticeDialog
      title="You're in as a Guest"
      body="You have view-only access. There must be at least one admin in the meeting."
      widthPx={420}
      onClose={close}
    >
      <Button onClick={confirm}>OK</Button>
    </NoticeDialog>
  );
}
