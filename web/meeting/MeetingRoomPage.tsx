import { useEffect } from "react";
import { useLocation, useNavigate, useParams } from "react-router";
import { detectPlatform } from "../platform/platform";
import { buildLoginRedirectUrl } from "../platform/routePaths";
import { useWebSocket } from "../realtime/socket";
import { identifyVisitor } from "../session/identifyVisitor";
import { currentIdentityAtom } from "../stores/identityState";
import { useAtomValue } from "../stores/sharedStore";
import { LoadingView } from "../ui/LoadingView";

export default function MeetingRoomPage() {
  const { id } = useParams();
  const location = useLocation();
  const navigate = useNavigate();
  const identity = useAtomValue(currentIdentityAtom);
  const isKnown = identity !== null;
  useWebSocket(true, id ? { meetingId: id } : undefined);

  useEffect(() => {
    if (isKnown) return;
    const asking = new AbortController();
    void identifyVisitor(asking.signal).then((visitor) => {
      if (visitor || asking.signal.aborted) return;
      void navigate(buildLoginRedirectUrl(detectPlatform(), location), { replace: true });
    });
    return () => asking.abort();
  }, [isKnown, location, navigate]);

  if (!identity) return <LoadingView />;
  return (
    <main data-theme="dark" className="grid min-h-screen place-items-center bg-stage p-6 text-center">
      <div>
        <h1 className="text-h3">Nobody is presenting yet</h1>
        <p className="mt-1 text-ink-muted">
          {identity.name} in meeting {id}
        </p>
      </div>
    </main>
  );
}
