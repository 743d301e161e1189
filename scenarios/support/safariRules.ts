import type { Page } from "playwright-core";

/** What an element may play before its first gesture: in Safari "silent" video, in Low Power Mode "nothing". */
export type AutoplayRule = "silent" | "nothing";

/** For a page that also has to take the browser for Safari. */
export const SAFARI =
  "Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15_7) AppleWebKit/605.1.15 (KHTML, like Gecko) Version/18.5 Safari/605.1.15";

declare global {
  interface Window {
    autoplayRule: AutoplayRule;
  }
}

/** Makes Chromium ask for a gesture for each new element, as Safari does. A file or buffered share counts as audible. */
export async function followSafariRules(page: Page): Promise<void> {
  await page.addInitScript(install);
  await page.reload();
}

export const setAutoplayRule = (page: Page, rule: AutoplayRule) =>
  page.evaluate((rule) => {
    window.autoplayRule = rule;
  }, rule);

function install(): void {
  if (!location.pathname.startsWith("/web/")) return;
  window.autoplayRule = "silent";
  const unlocked = new WeakSet<HTMLMediaElement>();
  const attempts = new WeakMap<HTMLMediaElement, Set<(reason: DOMException) => void>>();
  let isInGesture = false;
  for (const type of ["mousedown", "click", "touchend", "keydown"]) {
    const note = () => {
      isInGesture = true;
      setTimeout(() => {
        isInGesture = false;
      });
    };
    window.addEventListener(type, note, { capture: true });
  }

  const { prototype } = HTMLMediaElement;
  const { play, pause } = prototype;
  const refusal = () => new DOMException("A gesture is needed", "NotAllowedError");

  function mayPlay(element: HTMLMediaElement): boolean {
    if (isInGesture) unlocked.add(element);
    if (unlocked.has(element)) return true;
    const { srcObject, readyState, muted, volume } = element;
    // The element doesn't know that it has sound before it knows its tracks.
    const hasSound =
      srcObject instanceof MediaStream ? srcObject.getAudioTracks().length > 0 : readyState > 0;
    return window.autoplayRule === "silent" && (muted || volume === 0 || !hasSound);
  }

  /** What it had accepted is refused afterwards, and then the element reports a pause. */
  function check(element: HTMLMediaElement): void {
    if (element.paused || mayPlay(element)) return;
    for (const refuse of attempts.get(element) ?? []) refuse(refusal());
    pause.call(element);
  }

  prototype.play = function () {
    if (!mayPlay(this)) return Promise.reject(refusal());
    return new Promise((resolve, reject) => {
      const pending = attempts.get(this) ?? new Set();
      attempts.set(this, pending.add(reject));
      play
        .call(this)
        .then(resolve, reject)
        .finally(() => pending.delete(reject));
    });
  };
  for (const name of ["muted", "volume"] as const) {
    const own = Object.getOwnPropertyDescriptor(prototype, name) as PropertyDescriptor;
    Object.defineProperty(prototype, name, {
      ...own,
      set(this: HTMLMediaElement, value) {
        own.set?.call(this, value);
        check(this);
      },
    });
  }
  for (const type of ["loadedmetadata", "play"]) {
    document.addEventListener(type, ({ target }) => check(target as HTMLMediaElement), { capture: true });
  }
}
