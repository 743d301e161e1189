import { useEffect, useState } from "react";
import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { Button } from "../../ui/Button";
import { NoticeDialog } from "../../ui/NoticeDialog";

const shownKey = (meetingId: string) => `guestWelcomeShown:${meetingId}`;

function wasShown(meetingId: string): boolean {
  try {
    return window.sessionStorage.getItem(shownKey(meetingId)) !== null;
  } catch {
    return false;
  }
}

function rememberShown(meetingId: string): void {
  try {
    window.sessionStorage.setItem(shownKey(meetingId), "1");
  } catch {
    // Without storage a reload shows it again.
  }
}

/** Told once per meeting and tab. */
export function GuestWelcomeDialog({ meetingId }: { meetingId: string }) {
  const [isOpen, setIsOpen] = useState(() => !wasShown(meetingId));

  useEffect(() => {
    if (isOpen) mixpanelService.track(MixpanelEvent.MeetingRoomGuestWelcomeShown);
  }, [isOpen]);

  if (!isOpen) return null;
  const close = () => {
    rememberShown(meetingId);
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
