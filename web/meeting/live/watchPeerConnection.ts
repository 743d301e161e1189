const ICE_STUCK_MS = 20_000;
const DISCONNECTED_GRACE_MS = 5_000;

export interface PeerConnectionWatch {
  /** Beyond repair: a new connection is needed. */
  onLost(): void;
  /** Comes before `onLost`. */
  onFailed(): void;
  onConnected(): void;
}

/** Follows a receiving connection until the signal ends it. */
export function watchPeerConnection(
  connection: RTCPeerConnection,
  { onLost, onFailed, onConnected }: PeerConnectionWatch,
  signal: AbortSignal,
): void {
  const stuckTimer = setTimeout(() => {
    const state = connection.iceConnectionState;
    if (state !== "checking" && state !== "new") return;
    console.warn(`[JanusSubscriber] ICE stuck in ${state} >20s — reconnecting`);
    onLost();
  }, ICE_STUCK_MS);
  let graceTimer: ReturnType<typeof setTimeout> | undefined;
  signal.addEventListener("abort", () => {
    clearTimeout(stuckTimer);
    clearTimeout(graceTimer);
  });

  const onConnectionState = () => {
    clearTimeout(graceTimer);
    switch (connection.connectionState) {
      case "connected":
        onConnected();
        break;
      case "disconnected":
        console.warn("[JanusSubscriber] Connection disconnected, waiting for it to come back");
        graceTimer = setTimeout(() => {
          console.warn("[JanusSubscriber] Connection still disconnected after timeout, reconnecting...");
          onLost();
        }, DISCONNECTED_GRACE_MS);
        break;
      case "failed":
        onFailed();
        onLost();
        break;
      default:
    }
  };
  const onIceState = () => {
    const state = connection.iceConnectionState;
    if (state === "connected" || state === "completed") clearTimeout(stuckTimer);
    if (state === "disconnected") console.warn("[JanusSubscriber] ICE disconnected");
    if (state !== "failed") return;
    console.error("[JanusSubscriber] ❌ ICE connection failed");
    onLost();
  };
  connection.addEventListener("connectionstatechange", onConnectionState, { signal });
  connection.addEventListener("iceconnectionstatechange", onIceState, { signal });
}
