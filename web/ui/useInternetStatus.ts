import { useEffect, useRef, useState } from "react";
import { reachService } from "../lib/reachService";

const REACH_TIMEOUT_MS = 5000;
const RECHECK_MS = 5000;

interface InternetStatusOptions {
  onOffline?: () => void;
  onReconnect?: () => void;
}

/** Any response will do. */
const isServiceReached = () =>
  reachService(REACH_TIMEOUT_MS).then(
    () => true,
    () => false,
  );

/**
 * Whether this page has lost the service. The browser only knows whether the computer is on a network, which a
 * service on the same computer doesn't need. So what it reports as a loss is checked.
 */
export function useInternetStatus(options: InternetStatusOptions = {}): {
  isOnline: boolean;
  wasOffline: boolean;
} {
  const [status, setStatus] = useState({ isOnline: true, wasOffline: false });
  const latest = useRef(options);
  latest.current = options;

  useEffect(() => {
    const listening = new AbortController();
    const { signal } = listening;
    let isOnline = true;
    let wasOffline = false;
    let lastCheck = 0;
    let isChecking = false;
    let recheck: ReturnType<typeof setTimeout> | undefined;
    const change = (online: boolean) => {
      wasOffline ||= !online;
      isOnline = online;
      if (!online) latest.current.onOffline?.();
      else if (wasOffline) latest.current.onReconnect?.();
      setStatus({ isOnline, wasOffline });
    };
    const endChecks = () => {
      lastCheck += 1;
      clearTimeout(recheck);
    };
    const check = async () => {
      endChecks();
      const thisCheck = lastCheck;
      isChecking = true;
      const isReached = await isServiceReached();
      if (thisCheck !== lastCheck) return;
      isChecking = false;
      if (!isReached) recheck = setTimeout(() => void check(), RECHECK_MS);
      if (isReached !== isOnline) change(isReached);
    };
    const onOnline = () => {
      endChecks();
      // A loss that ends before it is confirmed has broken connections all the same.
      if (isChecking && isOnline) change(false);
      isChecking = false;
      change(true);
    };
    if (!navigator.onLine) void check();
    window.addEventListener("offline", () => void check(), { signal });
    window.addEventListener("online", onOnline, { signal });
    signal.addEventListener("abort", endChecks);
    return () => listening.abort();
  }, []);

  return status;
}
