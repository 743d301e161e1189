import { onWindowMessage, postToWindows } from "../../platform/windowChannel";

const CLAIM = "buffered-screenshare-claimed";

/** Tells this page's claims from those of other windows. */
export const SCREENSHARE_CONTEXT_ID =
  globalThis.crypto?.randomUUID?.() ?? `ctx-${Math.random().toString(36).slice(2)}`;

/** The last window to go live keeps the share; the others let go of theirs. */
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
