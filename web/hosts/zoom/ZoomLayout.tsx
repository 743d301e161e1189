import { useEffect, useState } from "react";
import { Outlet, useLocation, useNavigate } from "react-router";
import { GUEST_INFO_KEY } from "../../account/useAuthActions";
import { tabStorage } from "../../platform/browserStorage";
import { isHandheld } from "../../platform/platform";
import { initializeZoomSdk } from "../../platform/zoomSdk";
import { useAtomValue } from "../../stores/sharedStore";
import { LoadingView } from "../../ui/LoadingView";
import { isZoomMeetingPath, loadZoomUser, logZoomFailure, runZoomSession } from "./zoomSession";
import { zoomUserContextAtom } from "./zoomState";

const CONFIGURATION_CHECK_MS = 60_000;

export default function ZoomLayout() {
  const navigate = useNavigate();
  const { pathname } = useLocation();
  const isInMeeting = isZoomMeetingPath(pathname);
  const user = useAtomValue(zoomUserContextAtom);
  const [isStarted, setIsStarted] = useState(false);

  useEffect(() => {
    const mounted = new AbortController();
    void runZoomSession((path) => navigate(path, { replace: true }), mounted.signal).then(() =>
      setIsStarted(true),
    );
    return () => mounted.abort();
  }, [navigate]);

  // Zoom's events end with the configuration, also while nothing is asked of it.
  useEffect(() => {
    const keepConfigured = () => void initializeZoomSdk(pathname).catch(logZoomFailure);
    keepConfigured();
    const timer = setInterval(keepConfigured, CONFIGURATION_CHECK_MS);
    return () => clearInterval(timer);
  }, [pathname]);

  // On a phone, Zoom's participant counts over the guest whom the tab remembers.
  useEffect(() => {
    if (!isInMeeting || !isHandheld()) return;
    tabStorage.write(GUEST_INFO_KEY, null);
    loadZoomUser().catch(logZoomFailure);
  }, [isInMeeting]);

  return isStarted && user ? <Outlet /> : <LoadingView />;
}
