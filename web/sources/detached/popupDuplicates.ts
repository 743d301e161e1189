import { onWindowMessage, postToWindows } from "../../platform/windowChannel";
import type { ScreensharePopupParams } from "./popupWindow";

const PONG_WAIT_MS = 500;
const INSTANCE_ID = Math.random().toString(36).slice(2, 10);

interface Ping {
  type?: unknown;
  senderId?: unknown;
  meetingId?: unknown;
  workspaceSlug?: unknown;
  drm?: unknown;
  forensic?: unknown;
}

/**
 * Resolves with whether another detached window is open and stays. One that is too busy to answer in time calls
 * `onLateAnswer`.
 */
export function findOpenPopup(
  { meetingId, workspaceSlug, protection }: ScreensharePopupParams,
  onLateAnswer: () => void,
): Promise<boolean> {
  if (!("BroadcastChannel" in globalThis)) return Promise.resolve(false);
  return new Promise((resolve) => {
    let isLate = false;
    const limit = setTimeout(() => {
      isLate = true;
      resolve(false);
    }, PONG_WAIT_MS);
    const end = onWindowMessage((message: { type?: unknown; from?: unknown; to?: unknown }) => {
      const isAnswer = message.type === "popup-pong" && message.to === INSTANCE_ID;
      if (!isAnswer || message.from === INSTANCE_ID) return;
      clearTimeout(limit);
      end();
      if (isLate) onLateAnswer();
      else resolve(true);
    });
    postToWindows({ type: "popup-ping", senderId: INSTANCE_ID, meetingId, workspaceSlug, ...protection });
  });
}

interface PingDeps {
  isLive: () => boolean;
  /** The meeting has gone, and this window will follow. */
  isClosing: () => boolean;
  close: () => void;
}

/**
 * Replies to the ping of a detached window that has just opened, which then closes itself. One that was opened
 * for another workspace or protection takes over instead, and so does any while this window is about to close.
 */
export function answerPings(
  { meetingId, workspaceSlug, protection }: ScreensharePopupParams,
  deps: PingDeps,
): () => void {
  return onWindowMessage((message: Ping) => {
    if (message.type !== "popup-ping" || message.senderId === INSTANCE_ID) return;
    if (message.meetingId && meetingId && message.meetingId !== meetingId) return;
    const isOtherwiseProtected =
      typeof message.drm === "string" &&
      (message.drm !== protection.drm || message.forensic !== protection.forensic);
    const isOutdated = isOtherwiseProtected || message.workspaceSlug !== workspaceSlug;
    if (!deps.isLive() && (isOutdated || deps.isClosing())) deps.close();
    else postToWindows({ type: "popup-pong", from: INSTANCE_ID, to: message.senderId });
  });
}
