const PRESS_MARK = "data-playback-press";
/** An older press has nothing to do with the command at hand. */
const RECENT_MS = 1000;

/** Spread onto the root element of each playback control. */
export const PLAYBACK_PRESS_ATTRIBUTES = { [PRESS_MARK]: "" };

const listeners = new Set<(stamp: number) => void>();
let lastStamp: number | null = null;
/** When the last press ended; null while it is held. */
let releasedAt: number | null = null;
let isInstalled = false;

function notePress(event: Event): void {
  if (event instanceof KeyboardEvent && (event.repeat || ![" ", "Spacebar", "Enter"].includes(event.key))) {
    return;
  }
  if (!(event.target instanceof Element) || !event.target.closest(`[${PRESS_MARK}]`)) return;
  const stamp = performance.now();
  lastStamp = stamp;
  releasedAt = null;
  for (const listener of [...listeners]) {
    try {
      listener(stamp);
    } catch (error) {
      console.debug("[playback-press] A listener failed:", error);
    }
  }
}

/** A pause freezes the frame that was shown at the press, not the one shown when the command is carried out. */
export function installPressTracking(page: Document): void {
  if (isInstalled) return;
  isInstalled = true;
  for (const event of ["pointerdown", "keydown"]) {
    page.addEventListener(event, notePress, { capture: true, passive: true });
  }
  const noteRelease = () => {
    releasedAt ??= performance.now();
  };
  for (const event of ["pointerup", "pointercancel", "keyup"]) {
    page.addEventListener(event, noteRelease, { capture: true, passive: true });
  }
  page.defaultView?.addEventListener("blur", noteRelease);
}

export function onPlaybackPress(listener: (stamp: number) => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

/** On the page's monotonic clock. */
export function recentPressStamp(now: number = performance.now()): number | null {
  return lastStamp !== null && lastStamp <= now && now - lastStamp <= RECENT_MS ? lastStamp : null;
}

/** Like `recentPressStamp`, but a press stays recent however long it is held: live video runs on under it. */
export function heldPressStamp(now: number = performance.now()): number | null {
  return releasedAt === null || now - releasedAt <= RECENT_MS ? lastStamp : null;
}
