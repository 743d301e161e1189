import { existsSync } from "node:fs";
import { delimiter, join } from "node:path";
import { type Browser, chromium } from "playwright-core";

export function findChromium(): string {
  const named = process.env.CHROMIUM;
  if (named) return named;
  for (const folder of (process.env.PATH ?? "").split(delimiter)) {
    for (const name of ["chromium", "chromium-browser", "google-chrome"]) {
      const path = join(folder, name);
      if (existsSync(path)) return path;
    }
  }
  throw new Error("No Chromium found: install the package chromium, or set CHROMIUM to its path.");
}

export const QUIET_SWITCHES = [
  "--disable-quic",
  "--disable-background-networking",
  "--disable-component-update",
  "--disable-sync",
  "--no-first-run",
];

export function launchBrowser(extraSwitches: string[] = []): Promise<Browser> {
  return chromium.launch({
    executablePath: findChromium(),
    headless: true,
    // The story's end closes the browser; by itself it would end this process in the middle of that.
    handleSIGINT: false,
    handleSIGTERM: false,
    handleSIGHUP: false,
    args: [
      ...QUIET_SWITCHES,
      // Peer connections on this machine need real addresses in their candidates.
      "--disable-features=WebRtcHideLocalIpsWithMdns,TranslateUI",
      "--autoplay-policy=no-user-gesture-required",
      "--use-fake-ui-for-media-stream",
      ...extraSwitches,
    ],
  });
}
