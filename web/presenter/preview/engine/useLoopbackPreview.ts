import { useEffect, useState } from "react";
import { getDesktopBridge } from "../../../platform/getDesktopBridge";
import { openLoopbackPreview } from "./openLoopbackPreview";

interface LoopbackState {
  connectionState: RTCPeerConnectionState;
  error: string | null;
  stream: MediaStream | null;
}

const NEW: LoopbackState = { connectionState: "new", error: null, stream: null };
const CLOSED: LoopbackState = { ...NEW, connectionState: "closed" };

interface LoopbackOptions {
  shouldConnect: boolean;
  /** The engine serves a preview. Also true of this one, which is why it counts only while this one is down. */
  isTaken: boolean;
  /** A new key asks for a new connection. */
  sourceKey: string;
}

export function useLoopbackPreview({ shouldConnect, isTaken, sourceKey }: LoopbackOptions) {
  const [state, setState] = useState(NEW);
  const [attempt, setAttempt] = useState(0);
  const isBlocked = isTaken && (state.connectionState === "closed" || state.connectionState === "failed");
  const isWanted = shouldConnect && !isBlocked;

  // biome-ignore lint/correctness/useExhaustiveDependencies: another source or attempt takes a new connection.
  useEffect(() => {
    const local = getDesktopBridge()?.local;
    if (!local || !isWanted) return;
    const change = (part: Partial<LoopbackState>) => setState((former) => ({ ...former, ...part }));
    setState(NEW);
    const close = openLoopbackPreview(local, {
      connectionChanged(connectionState) {
        change(connectionState === "connected" ? { connectionState, error: null } : { connectionState });
      },
      videoChanged: (stream) => change({ stream }),
      failed: (error) => change({ error }),
    });
    return () => {
      close();
      setState(CLOSED);
    };
  }, [isWanted, sourceKey, attempt]);

  // The desktop app hangs up for a window that is hidden, or not used for a while. The connection itself notices that
  // only after 15 s, and shows a frozen frame until then. Such a window's page always counts as visible: only its focus
  // tells that it is back.
  const hasFailed = state.connectionState === "failed";
  const isHungUp =
    !isTaken && (state.connectionState === "connected" || state.connectionState === "disconnected");
  useEffect(() => {
    if (!hasFailed && !isHungUp) return;
    const tryAgain = () => setAttempt((number) => number + 1);
    if (hasFailed && document.hasFocus()) tryAgain();
    window.addEventListener("focus", tryAgain);
    return () => window.removeEventListener("focus", tryAgain);
  }, [hasFailed, isHungUp]);

  return { ...state, hasVideoTrack: state.stream !== null, isBlocked };
}
