import { desktopBridge } from "./desktopBridge";
import { Platform } from "./platform";
import { settings } from "./settings";

export type OpenResult = "opened" | "blocked";

/**
 * Browsers allow a new window only while a click is being handled: open it then, and hand it to
 * `openPlatformUrl` when the URL is known.
 */
export function preopenWindow(platform: Platform): Window | null {
  return opensThroughClient(platform) ? null : window.open("", "_blank");
}

function opensThroughClient(platform: Platform): boolean {
  return platform === Platform.ZOOM || platform === Platform.TEAMS;
}

/** Returns the window used; nothing when the meeting client opened the URL, null when the browser refused. */
export async function openPlatformUrl(
  url = "",
  platform: Platform,
  preopened?: Window | null,
): Promise<Window | null | undefined> {
  if (platform === Platform.ZOOM) {
    const { openZoomUrl } = await import("./zoomSdk");
    await openZoomUrl({ url });
    return undefined;
  }
  if (platform === Platform.TEAMS) {
    const { openTeamsLink } = await import("./teamsSdk");
    await openTeamsLink(url);
    return undefined;
  }
  if (preopened && !preopened.closed) {
    preopened.location.href = url;
    return preopened;
  }
  return window.open(url, "_blank");
}

/** `target` is a URL, or a path on the page's own origin. */
export async function openExternally(target: string, platform: Platform): Promise<OpenResult> {
  const url = target.startsWith("/") ? window.location.origin + target : target;
  try {
    const bridge = desktopBridge();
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

/** @public */
export function openSupportPage(platform: Platform): Promise<OpenResult> {
  return openExternally(settings.supportPageUrl, platform);
}

export function openAppPath(path: string, platform: Platform): Promise<OpenResult> {
  return openExternally(window.location.origin + path, platform);
}
