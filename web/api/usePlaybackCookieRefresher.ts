import { useEffect } from "react";
import { refreshExpiringPlaybackCookies } from "./playbackAuth";

export const PLAYBACK_COOKIE_REFRESH_MS = 300_000;

/** For pages that play media longer than a cookie lives. */
export function usePlaybackCookieRefresher(enabled = true): void {
  useEffect(() => {
    if (!enabled) return;
    const timer = setInterval(() => void refreshExpiringPlaybackCookies(), PLAYBACK_COOKIE_REFRESH_MS);
    return () => clearInterval(timer);
  }, [enabled]);
}
