import { useEffect } from "react";

const STYLE_ID = "android-landscape-lock";
const SCROLLABLE = ".overflow-y-auto, .fixed";

/** Only these are taken back: an open dialog keeps styles of its own on the body. */
const OWN_STYLES = [
  "--app-height",
  "height",
  "min-height",
  "max-height",
  "overflow",
  "overscroll-behavior",
  "touch-action",
  "background-color",
  "position",
  "top",
  "left",
  "margin",
  "padding",
  "width",
];

type Styles = Record<string, string>;

const elements = () => {
  const root = document.getElementById("root");
  return { page: document.documentElement, body: document.body, ...(root && { root }) };
};

/** A nearly square window: an Android browser that counts its own bars into the height. */
const NEARLY_SQUARE = { above: 0.9, below: 1.2 };
const BROWSER_BARS_PX = 44;

export interface LandscapeView {
  userAgent: string;
  orientationType?: string;
  innerWidth: number;
  innerHeight: number;
  screenWidth: number;
  screenHeight: number;
  /** Of the visual viewport, where the browser reports it. */
  visibleHeight?: number;
  /** A text field has the focus. */
  isTyping?: boolean;
}

/** The height to hold the page at while an Android phone lies on its side; null when nothing is to be held. */
export function lockedHeightPx(view: LandscapeView): number | null {
  const { innerWidth, innerHeight, orientationType } = view;
  const isLandscape = orientationType ? orientationType.startsWith("landscape") : innerWidth > innerHeight;
  if (!isLandscape || !/android/i.test(view.userAgent)) return null;
  // The keyboard takes most of the visible height, and the field that is typed into would be cut off with the rest.
  const visible = view.isTyping ? 0 : Math.round(view.visibleHeight ?? 0);
  if (visible > 0) return visible;
  const aspect = innerWidth / innerHeight;
  const isNearlySquare = aspect > NEARLY_SQUARE.above && aspect < NEARLY_SQUARE.below;
  return isNearlySquare ? Math.min(view.screenWidth, view.screenHeight) - BROWSER_BARS_PX : innerHeight;
}

function setStyles(element: HTMLElement, styles: Styles): void {
  for (const [name, value] of Object.entries(styles)) element.style.setProperty(name, value);
}

function clearStyles(): void {
  for (const element of Object.values(elements())) {
    for (const name of OWN_STYLES) element.style.removeProperty(name);
  }
}

/** Otherwise the browser's bars slide over the room's controls with each touch. */
function keepStill(event: TouchEvent): void {
  const isInScrollable = event.target instanceof Element && event.target.closest(SCROLLABLE);
  if (!isInScrollable && event.cancelable) event.preventDefault();
}

function unlock(): void {
  document.getElementById(STYLE_ID)?.remove();
  document.removeEventListener("touchmove", keepStill);
}

function lock(heightPx: number): void {
  const height = `${heightPx}px`;
  const { page, body, root } = elements();
  const fixed = { height, "min-height": height, "max-height": height, overflow: "hidden" };
  const still = { ...fixed, "overscroll-behavior": "none", "touch-action": "none" };
  const dark = { "background-color": "var(--color-stage)" };
  setStyles(page, { "--app-height": height, ...still, ...dark });
  // A fixed element is no wider than its content, and everything in the room lies over the page.
  const pinned = { position: "fixed", top: "0", left: "0", width: "100%", margin: "0", padding: "0" };
  setStyles(body, { ...still, ...dark, ...pinned });
  if (root) setStyles(root, { height, overflow: "hidden", width: "100%", position: "relative" });
  if (!document.getElementById(STYLE_ID)) {
    const style = document.createElement("style");
    style.id = STYLE_ID;
    style.textContent = ".h-full { min-height: 0 !important; }";
    document.head.append(style);
  }
  // Adding the same listener again changes nothing.
  document.addEventListener("touchmove", keepStill, { passive: false });
}

function release(): void {
  unlock();
  clearStyles();
  const { page, ...others } = elements();
  page.style.setProperty("--app-height", "100dvh");
  for (const element of [page, ...Object.values(others)]) {
    // A browser that does not know the second unit keeps the first.
    setStyles(element, { height: "100vh", overflow: "hidden" });
    element.style.setProperty("height", "100dvh");
  }
}

function applyLock(): void {
  const height = lockedHeightPx({
    userAgent: navigator.userAgent,
    orientationType: window.screen.orientation?.type,
    innerWidth: window.innerWidth,
    innerHeight: window.innerHeight,
    screenWidth: window.screen.width,
    screenHeight: window.screen.height,
    visibleHeight: window.visualViewport?.height,
    isTyping: document.activeElement?.matches("input, textarea"),
  });
  if (height === null) release();
  else lock(height);
}

/** Holds the meeting's page to the part of an Android phone's screen that can be seen. */
export function useAndroidLandscapeLock(): void {
  useEffect(() => {
    const end = new AbortController();
    const { signal } = end;
    window.screen.orientation?.addEventListener("change", applyLock, { signal });
    window.addEventListener("resize", applyLock, { signal });
    window.visualViewport?.addEventListener("resize", applyLock, { signal });
    applyLock();
    return () => {
      end.abort();
      unlock();
      clearStyles();
    };
  }, []);
}
