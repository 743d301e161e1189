/** Between the windows of this origin. The windows of one meeting use it too, for other messages. */
export const WHIP_BROADCAST_CHANNEL = "whip-screenshare";

const CLAIM = "buffered-screenshare-claimed";

/** Tells this page's claims from those of other windows. */
export const SCREENSHARE_CONTEXT_ID =
  globalThis.crypto?.randomUUID?.() ?? `ctx-${Math.random().toString(36).slice(2)}`;

/** The last window to go live keeps the share; the others let go of theirs. */
export function announceScreenshareClaim(): void {
  try {
    const channel = new BroadcastChannel(WHIP_BROADCAST_CHANNEL);
    channel.postMessage({ type: CLAIM, contextId: SCREENSHARE_CONTEXT_ID });
    channel.close();
  } catch (error) {
    console.warn("[WhipScreenshare] could not announce the publisher claim", error);
  }
}

export function onForeignClaim(listener: () => void): void {
  if (!("BroadcastChannel" in globalThis)) return;
  new BroadcastChannel(WHIP_BROADCAST_CHANNEL).addEventListener("message", ({ data }) => {
    if (data?.type === CLAIM && data.contextId !== SCREENSHARE_CONTEXT_ID) listener();
  });
}
