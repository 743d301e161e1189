import { type Browser, chromium } from "playwright-core";
import { findChromium } from "../../local/shell/browser/findChromium";

export function launchBrowser(extraSwitches: string[] = []): Promise<Browser> {
  return chromium.launch({
    executablePath: findChromium(),
    headless: true,
    // The scenario's end closes the browser; by itself it would end this process in the middle of that.
    handleSIGINT: false,
    handleSIGTERM: false,
    handleSIGHUP: false,
    args: [
      "--disable-quic",
      "--disable-background-networking",
      "--disable-component-update",
      "--disable-sync",
      "--no-first-run",
      // Peer connections on this machine need real addresses in their candidates.
      "--disable-features=WebRtcHideLocalIpsWithMdns,TranslateUI",
      "--autoplay-policy=no-user-gesture-required",
      "--use-fake-ui-for-media-stream",
      ...extraSwitches,
    ],
  });
}
