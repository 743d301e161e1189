import { getDesktopBridge } from "./getDesktopBridge";
import { HOST_CAPABILITIES } from "./hostCapabilities";
import { Platform } from "./platform";
import { settings } from "./settings";

export type OpenResult = "opened" | "blocked";

/**
 * Browsers allow a new window only while a click is being handled: open it then, and hand it to
 * `openPlatformUrl` when the URL is known.
 */
export function preopenWindow(platform: Platform): Window | null {
  return HOST_CAPABILITIES[platform].opensLinksItself ? null : window.open("", "_blank");
}

/** Returns the window used; nothing when the meeting client opened the URL, null when the browser refused. */
export async function openPlatformUrl(
  url = "",
  platform: Platform,
  preopened?: Window | null,
): Promise<Window | null | undefined> {
  switch (platform) {
    case Platform.ZOOM:
      await (await import("./zoomSdk")).openZoomUrl({ url });
      return undefined;
    case Platform.TEAMS:
      await (await import("./teamsSdk")).openTeamsLink(url);
      return undefined;
    case Platform.GOOGLE_MEET:
    case Platform.DESKTOP:
    case Platform.WEB:
      if (!preopened || preopened.closed) return window.open(url, "_blank");
      preopened.location.href = url;
      return preopened;
    default:
      return platform satisfies never;
  }
}

/** `target` is a URL, or a path on the page's own origin. */
export async function openExternally(target: string, platform: Platform): Promise<OpenResult> {
  const url = target.startsWith("/") ? window.location.origin + target : target;
  try {
    const bridge = getDesktopBridge();
    if (bridge?.openExternal) {
      bridge.openExternal(url);
      return "opened";
    }
    const used = await openPlatformUrl(url, platform);
    return used === undefined || (used && !used.closed) ? "opened" : "blocked";
  } catch (error) {
    console.error(`[openExternally] ${platform} refused to open a URL:`, error);
    return "blocked";
  }
}

export function openSupportPage(platform: Platform): Promise<OpenResult> {
  return openExternally(settings.supportPageUrl, platform);
}

export function openAppPath(path: string, platform: Platform): Promise<OpenResult> {
  return openExternally(window.location.origin + path, platform);
}
