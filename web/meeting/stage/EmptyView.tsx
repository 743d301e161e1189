import { Presentation, Unplug } from "lucide-react";
import { type ReactNode, useEffect } from "react";
import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { keepScreenOnFor } from "../../platform/keepScreenOn";
import { SERVICE_LOST_TEXTS, useIsServiceLost } from "../../realtime/useIsServiceLost";
import { userAtom } from "../../stores/identityState";
import { meetingPermissionsAtom } from "../../stores/meetingRoomState";
import { useAtomValue } from "../../stores/sharedStore";
import { StageNotice } from "../../ui/StageNotice";
import { adminNamesAtom } from "../participants/participantsState";
import { restWhileUnseen } from "../session/restWhileUnseen";

/** For those who come early, and would find a locked tablet as the film starts. */
const SCREEN_KEPT_ON_MS = 15 * 60_000;

export function EmptyView() {
  useEffect(() => {
    mixpanelService.track(MixpanelEvent.MeetingRoomNoPublisher, { publisherRoomId: null });
  }, []);
  useEffect(() => keepScreenOnFor(SCREEN_KEPT_ON_MS).end, []);
  useEffect(restWhileUnseen, []);
  return (
    <WhileConnected>
      <StageNotice
        icon={<Presentation size={48} strokeWidth={1.25} />}
        title="No active presentations"
        body="Waiting for someone to start presenting"
      >
        <MissingRight />
      </StageNotice>
    </WhileConnected>
  );
}

/** Somebody who has signed in, perhaps to present, finds no button for it. */
function MissingRight() {
  const user = useAtomValue(userAtom);
  const { canPresent } = useAtomValue(meetingPermissionsAtom);
  const admins = useAtomValue(adminNamesAtom);
  if (!user || canPresent) return null;
  return (
    <p className="text-ink-muted">
      You are signed in as {user.name || user.email}, and can't present here yet. Ask{" "}
      {admins.join(" or ") || "an admin"}.
    </p>
  );
}

/** Says so in place of its children when the page has lost the service, or never reaches it. */
export function WhileConnected({ children }: { children: ReactNode }) {
  // Without the service this page wouldn't hear that a presentation has started.
  if (!useIsServiceLost()) return children;
  return <StageNotice icon={<Unplug size={48} strokeWidth={1.25} />} {...SERVICE_LOST_TEXTS} role="status" />;
}
