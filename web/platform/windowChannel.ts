const WHIP_BROADCAST_CHANNEL = "whip-screenshare";

/** Tells the other windows of this origin. `failureText` is logged when that is impossible. */
export function postToWindows(
  message: { type: string } & Record<string, unknown>,
  failureText = "[screenshare-handoff] The other windows were not told:",
): void {
  try {
    const channel = new BroadcastChannel(WHIP_BROADCAST_CHANNEL);
    channel.postMessage(message);
    channel.close();
  } catch (error) {
    console.warn(failureText, error);
  }
}

/** Returns the function that ends it. Without broadcast channels, or where storage is refused, windows hear nothing. */
export function onWindowMessage(listener: (message: { type?: unknown }) => void): () => void {
  try {
    const channel = new BroadcastChannel(WHIP_BROADCAST_CHANNEL);
    channel.addEventListener("message", ({ data }) => listener(data ?? {}));
    return () => channel.close();
  } catch (error) {
    console.warn("[screenshare-handoff] The other windows can't be heard:", error);
    return () => {};
  }
}
