import { useEffect, useRef, useState } from "react";

interface InternetStatusOptions {
  onOffline?: () => void;
  onReconnect?: () => void;
}

export function useInternetStatus(options: InternetStatusOptions = {}): {
  isOnline: boolean;
  wasOffline: boolean;
} {
  const [status, setStatus] = useState(() => ({ isOnline: navigator.onLine, wasOffline: false }));
  const latest = useRef(options);
  latest.current = options;

  useEffect(() => {
    const listening = new AbortController();
    let isOnline = navigator.onLine;
    let wasOffline = false;
    const change = (online: boolean) => {
      wasOffline ||= !online || !isOnline;
      isOnline = online;
      if (!online) latest.current.onOffline?.();
      else if (wasOffline) latest.current.onReconnect?.();
      setStatus({ isOnline, wasOffline });
    };
    window.addEventListener("offline", () => change(false), { signal: listening.signal });
    window.addEventListener("online", () => change(true), { signal: listening.signal });
    return () => listening.abort();
  }, []);

  return status;
}
