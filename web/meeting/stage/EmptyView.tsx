import { Presentation, Unplug } from "lucide-react";
import { type ReactNode, useEffect, useState } from "react";
import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { keepScreenOnFor } from "../../platform/keepScreenOn";
import { SERVICE_LOST_TEXTS, useIsServiceLost } from "../../realtime/useIsServiceLost";
import { userAtom } from "../../stores/identityState";
import { meetingPermissionsAtom } from "../../stores/meetingRoomState";
import { useAtomValue } from "../../stores/sharedStore";
import { StageNotice } from "../../ui/StageNotice";
import { adminNamesAtom } from "../participants/participantsState";
import { streamListAtom } from "../streams/streamsState";

/** For those who come early, and would find a locked tablet as the film starts. */
const SCREEN_KEPT_ON_MS = 15 * 60_000;

const CHECK_MS = 10_000;
/** Some proxies let everything pass but the event channel. */
const BLOCKED_TEXT =
  "Your company's network may block it. Try another network, such as your phone's, or ask your IT department to allow WebSockets.";

export function EmptyView() {
  useEffect(() => {
    mixpanelService.track(MixpanelEvent.MeetingRoomNoPublisher, { publisherRoomId: null });
  }, []);
  useEffect(() => keepScreenOnFor(SCREEN_KEPT_ON_MS).end, []);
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
  return useIsServiceLost() ? <ServiceLost /> : children;
}

function ServiceLost() {
  // A network that has let it pass once doesn't block it.
  const wasNeverConnected = useAtomValue(streamListAtom).isLoading;
  const [isBlocked, setBlocked] = useState(false);
  useEffect(() => {
    if (!wasNeverConnected) return;
    const check = () =>
      // Not the page's own URL: its web server can run without the service.
      fetch("/api/v1/time", { cache: "no-store", signal: AbortSignal.timeout(CHECK_MS) }).then(
        ({ ok }) => setBlocked(ok),
        () => setBlocked(false),
      );
    const timer = setInterval(check, CHECK_MS);
    return () => clearInterval(timer);
  }, [wasNeverConnected]);
  return (
    <StageNotice
      icon={<Unplug size={48} strokeWidth={1.25} />}
      title={SERVICE_LOST_TEXTS.title}
      body={isBlocked ? BLOCKED_TEXT : SERVICE_LOST_TEXTS.body}
      role="status"
    />
  );
}
