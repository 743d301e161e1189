import { type Browser, chromium } from "playwright-core";
import { lacksSharedMemory } from "../../local/shell/browser/chromium";
import { findChromium, findHeadlessChromium } from "../../local/shell/browser/findChromium";

/** What the browser's own dialog picks for a page that captures the screen. */
export type Capture =
  /** The tab with this title, with its sound. */
  | { tab: string }
  /** The whole screen of a display, on which the browser opens its windows. */
  | { display: string };

const DISABLED_FEATURES = [
  // Peer connections on this machine need real addresses in their candidates.
  "WebRtcHideLocalIpsWithMdns",
  "TranslateUI",
  // The address bar's suggestions are pages, too. Each window loads them when it opens, which takes longer than most of
  // the application's own pages.
  "WebUIOmniboxPopup",
  "WebUIOmniboxAimPopup",
  // Kept ready for a next site, which here are all the same.
  "SpareRendererForSitePerProcess",
];

/**
 * A WebAssembly access outside of its memory throws an error, which the application answers with a fresh FFmpeg. The
 * headless program knows only with its crash reporter that this is no crash, and otherwise ends the page.
 */
const CRASH_REPORTER = "--enable-crash-reporter";

/** Without `capture` a page that captures gets an error. */
export function launchBrowser(extraSwitches: string[] = [], capture?: Capture): Promise<Browser> {
  const { DISPLAY: _unused, ...env } = process.env;
  const display = capture && "display" in capture ? capture.display : undefined;
  return chromium.launch({
    executablePath: capture ? findChromium() : findHeadlessChromium(),
    headless: display === undefined,
    // A headless browser that finds a display crashes when it captures a tab.
    env: { ...env, ...(display && { DISPLAY: display }) } as Record<string, string>,
    // The scenario's end closes the browser; by itself it would end this process in the middle of that.
    handleSIGINT: false,
    handleSIGTERM: false,
    handleSIGHUP: false,
    ignoreDefaultArgs: [
      // Muted by default, a browser also captures its tabs without their sound.
      ...(capture ? ["--mute-audio"] : []),
      // By default each video frame goes through a file on the disk.
      ...(lacksSharedMemory() ? [] : ["--disable-dev-shm-usage"]),
    ],
    args: [
      "--disable-quic",
      "--disable-background-networking",
      "--disable-component-update",
      "--disable-sync",
      "--no-first-run",
      `--disable-features=${DISABLED_FEATURES}`,
      "--autoplay-policy=no-user-gesture-required",
      ...captureSwitches(capture),
      ...extraSwitches,
    ],
  });
}

function captureSwitches(capture: Capture | undefined): string[] {
  if (!capture) return ["--use-fake-ui-for-media-stream", CRASH_REPORTER];
  return "tab" in capture
    ? [`--auto-select-tab-capture-source-by-title=${capture.tab}`]
    : ["--auto-select-desktop-capture-source=Entire screen"];
}
