import { useLocation } from "react-router";
import { detectPlatform, Platform } from "../platform/platform";
import { loginPathFor } from "../platform/routePaths";
import { guestUserAtom } from "../stores/identityState";
import { useAtomValue } from "../stores/sharedStore";

/** The fallback route: the desktop window has its console, and a guest has no workspace. */
export function usePortalDetour(): string | null {
  const { pathname, search } = useLocation();
  const isGuest = useAtomValue(guestUserAtom) !== null;
  if (detectPlatform() === Platform.DESKTOP) return "/desktop";
  return isGuest ? loginPathFor(pathname + search) : null;
}

/** Workspaces that did not open on the way to this page; the landing page does not pick them again. */
export function useBouncedSlugs(): readonly string[] {
  const state = useLocation().state as { bounced?: readonly string[] } | null;
  return state?.bounced ?? [];
}
