import { useEffect, useRef } from "react";
import { useNavigate } from "react-router";
import { browserStorage } from "../platform/browserStorage";
import {
  detectPlatform,
  getStoredPlatform,
  PLATFORM_STORAGE_KEY,
  Platform,
  resolvePlatform,
} from "../platform/platform";
import { AppRoute, AUTH_ROUTES_CONFIG } from "../platform/routePaths";
import { userAtom } from "../stores/identityState";
import { useAtomGetter } from "../stores/sharedStore";
import { LoadingView } from "../ui/LoadingView";

const START_PAGES: Record<Exclude<Platform, "web">, string> = {
  zoom: AppRoute.ZOOM,
  teams: "/teams",
  meet: AppRoute.GOOGLE_MEET,
  desktop: "/desktop",
};

function startPage(platform: Platform, isSignedIn: boolean): string {
  if (platform !== Platform.WEB) return START_PAGES[platform];
  return isSignedIn ? "/home" : AUTH_ROUTES_CONFIG.loginRoute;
}

export function RootRedirect() {
  const navigate = useNavigate();
  const getUser = useAtomGetter(userAtom);
  const done = useRef(false);

  useEffect(() => {
    if (done.current) return;
    done.current = true;
    const platform = resolvePlatform(detectPlatform(), getStoredPlatform());
    browserStorage.write(PLATFORM_STORAGE_KEY, platform);
    void navigate(startPage(platform, getUser() !== null), { replace: true });
  }, [navigate, getUser]);

  return <LoadingView />;
}
