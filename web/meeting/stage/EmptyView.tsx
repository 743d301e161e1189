import { Presentation, Unplug } from "lucide-react";
import { type ReactNode, useEffect, useState } from "react";
import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { useWebSocket } from "../../realtime/socket";
import { userAtom } from "../../stores/identityState";
import { meetingPermissionsAtom } from "../../stores/meetingRoomState";
import { useAtomValue } from "../../stores/sharedStore";
import { StageNotice } from "../../ui/StageNotice";
import { adminNamesAtom } from "../participants/participantsState";

/** A connection that is replaced, or still being opened, is no news. */
const LOST_AFTER_MS = 4_000;

export function EmptyView() {
  useEffect(() => {
    mixpanelService.track(MixpanelEvent.MeetingRoomNoPublisher, { publisherRoomId: null });
  }, []);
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
  const isUser = useAtomValue(userAtom) !== null;
  const { canPresent } = useAtomValue(meetingPermissionsAtom);
  const admins = useAtomValue(adminNamesAtom);
  if (!isUser || canPresent) return null;
  return (
    <p className="text-ink-muted">You can't present here yet. Ask {admins.join(" or ") || "an admin"}.</p>
  );
}

/** Says so in place of its children when the page has lost the service, or never reaches it. */
export function WhileConnected({ children }: { children: ReactNode }) {
  if (!useIsServiceLost()) return children;
  return (
    <StageNotice
      icon={<Unplug size={48} strokeWidth={1.25} />}
      title="No connection to the meeting"
      body="This page keeps trying to connect. Please check your network."
      role="status"
    />
  );
}

/** Without the service this page wouldn't hear that a presentation has started. */
function useIsServiceLost(): boolean {
  const { isConnected } = useWebSocket();
  const [isLost, setLost] = useState(false);
  useEffect(() => {
    if (isConnected) return setLost(false);
    const timer = setTimeout(setLost, LOST_AFTER_MS, true);
    return () => clearTimeout(timer);
  }, [isConnected]);
  return isLost;
}
