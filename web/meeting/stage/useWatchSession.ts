import { useEffect, useRef, useState } from "react";
import { activeRoomIdAtom } from "../../stores/meetingRoomState";
import { sharedStore } from "../../stores/sharedStore";
import { WatchSession } from "./watchSession";

/** One for the page: it outlives a moment without a presentation, and a change to one of another kind. */
export function usePageWatchSession(): WatchSession {
  const [session] = useState(() => new WatchSession());
  useEffect(() => {
    const flush = () => session.flush(true);
    window.addEventListener("pagehide", flush);
    return () => {
      window.removeEventListener("pagehide", flush);
      // After the stage's own clean-up, which React runs later.
      queueMicrotask(() => session.flush());
    };
  }, [session]);
  return session;
}

/** Tells analytics what is watched, for how long. `picture` is what the stage receives, shown or not yet. */
export function useWatchSession(
  session: WatchSession,
  picture: Parameters<WatchSession["start"]>[0] | null,
  isShown: boolean,
): void {
  const latest = useRef(picture);
  latest.current = picture;
  const keySince = useRef(0);
  /** Grows with each return from the browser's page cache. */
  const [returns, setReturns] = useState(0);
  const cachedKey = useRef<string | null>(null);
  const key = picture?.watchKey ?? null;

  useEffect(() => {
    keySince.current = Date.now();
    const roomId = latest.current?.roomId;
    return () => {
      const activeRoomId = sharedStore.get(activeRoomIdAtom);
      const isReplaced = latest.current !== null && latest.current.watchKey !== key;
      session.end({ mayReturn: !isReplaced && (activeRoomId === null || activeRoomId === roomId) });
    };
  }, [session, key]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: begins anew for each key and each return
  useEffect(() => {
    if (!isShown || !latest.current) return;
    const isBack = cachedKey.current === key;
    cachedKey.current = null;
    session.start(
      latest.current,
      isBack ? { startReason: "bfcache-restore" } : { waitedMs: Date.now() - keySince.current },
    );
  }, [session, key, isShown, returns]);

  useEffect(() => {
    const ending = new AbortController();
    const { signal } = ending;
    window.addEventListener(
      "pagehide",
      ({ persisted }) => {
        cachedKey.current = persisted ? (latest.current?.watchKey ?? null) : null;
        session.end({ mayReturn: false, isUnloading: true, ...(persisted && { endReason: "bfcache" }) });
        session.flush(true);
      },
      { signal },
    );
    window.addEventListener(
      "pageshow",
      ({ persisted }) => {
        if (persisted && cachedKey.current !== null) setReturns((count) => count + 1);
      },
      { signal },
    );
    return () => ending.abort();
  }, [session]);
}
