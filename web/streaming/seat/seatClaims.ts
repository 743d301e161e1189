import { onWindowMessage, postToWindows } from "../../platform/windowChannel";

const CLAIM = "buffered-screenshare-claimed";

/** Tells this page's claims from those of other windows. */
export const SCREENSHARE_CONTEXT_ID =
  globalThis.crypto?.randomUUID?.() ?? `ctx-${Math.random().toString(36).slice(2)}`;

/** Sent by every kind of presentation, not only a screenshare: the other windows of this browser have lost the seat. */
export const announceScreenshareClaim = () =>
  postToWindows(
    { type: CLAIM, contextId: SCREENSHARE_CONTEXT_ID },
    "[WhipScreenshare] could not announce the publisher claim",
  );

export function onForeignClaim(listener: () => void): void {
  onWindowMessage((message: { type?: unknown; contextId?: unknown }) => {
    if (message.type === CLAIM && message.contextId !== SCREENSHARE_CONTEXT_ID) listener();
  });
}
