import { getDesktopBridge } from "./getDesktopBridge";

let holders = 0;
let endHold = () => {};

/** Browsers take the lock back from a page that is hidden. Some give it only after a touch, and some never. */
function holdWakeLock(): () => void {
  const ended = new AbortController();
  const { signal } = ended;
  let lock: WakeLockSentinel | undefined;
  let isAsking = false;
  const ask = async () => {
    if (isAsking || document.hidden || lock?.released === false) return;
    isAsking = true;
    lock = await navigator.wakeLock?.request("screen").catch(() => undefined);
    isAsking = false;
    if (signal.aborted) void lock?.release();
  };
  document.addEventListener("visibilitychange", ask, { signal });
  window.addEventListener("touchend", ask, { signal, capture: true, passive: true });
  void ask();
  return () => {
    ended.abort();
    void lock?.release();
  };
}

/**
 * Keeps the screen from going dark over a frame that is discussed, or under a window that is captured. Returns the
 * release function.
 */
export function keepScreenOn(): () => void {
  holders += 1;
  if (holders === 1) {
    // An older application has no such call.
    const setScreenKeptOn = getDesktopBridge()?.setScreenKeptOn;
    setScreenKeptOn?.(true);
    endHold = setScreenKeptOn ? () => setScreenKeptOn(false) : holdWakeLock();
  }
  return () => {
    holders -= 1;
    if (holders === 0) endHold();
  };
}

/** For as long as a review may rest on a frame. */
export const PAUSED_FILM_LIMIT_MS = 30 * 60_000;

/**
 * The same, until nobody has pressed anything for so long. Somebody may have left for lunch, and some computers lock only
 * once their screen goes dark. `renew` starts the time anew.
 */
export function keepScreenOnFor(ms: number): { renew: () => void; end: () => void } {
  const ended = new AbortController();
  let release: (() => void) | undefined;
  let timer: ReturnType<typeof setTimeout>;
  const letGo = () => {
    release?.();
    release = undefined;
  };
  const renew = () => {
    release ??= keepScreenOn();
    clearTimeout(timer);
    timer = setTimeout(letGo, ms);
  };
  for (const type of ["pointerdown", "keydown"]) {
    window.addEventListener(type, renew, { signal: ended.signal, capture: true, passive: true });
  }
  renew();
  return {
    renew,
    end() {
      ended.abort();
      clearTimeout(timer);
      letGo();
    },
  };
}
