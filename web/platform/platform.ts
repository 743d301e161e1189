import { useEffect, useState } from "react";
import { browserStorage } from "./browserStorage";
import { getDesktopBridge } from "./getDesktopBridge";
import { HOST_CAPABILITIES } from "./hostCapabilities";

export const Platform = {
  ZOOM: "zoom",
  TEAMS: "teams",
  GOOGLE_MEET: "meet",
  DESKTOP: "desktop",
  WEB: "web",
} as const;
export type Platform = (typeof Platform)[keyof typeof Platform];

export const DeviceType = {
  MOBILE: "mobile",
  TABLET: "tablet",
  DESKTOP: "desktop",
  /** For callers that have no other default. */
  UNKNOWN: "unknown",
} as const;
export type DeviceType = (typeof DeviceType)[keyof typeof DeviceType];

export type OperatingSystem = "iOS" | "macOS" | "Windows" | "Android" | "Linux" | "ChromeOS" | "Unknown";

/** Where Microsoft serves the Teams client and the Microsoft 365 and SharePoint pages that embed it. */
export const TEAMS_HOST_DOMAINS: readonly string[] = [
  "teams.microsoft.com",
  "teams.live.com",
  "cloud.microsoft",
  "office.com",
  "sharepoint.com",
];

export const PLATFORM_STORAGE_KEY = "platform";
export const HOST_PLATFORM_PARAM = "hostPlatform";
export const PLATFORM_USER_ID_PARAM = "platformUserId";
export const IN_MEETING_PLATFORMS: ReadonlySet<Platform> = new Set(
  Object.values(Platform).filter((platform) => HOST_CAPABILITIES[platform].isMeetingClient),
);

/** Globals that the meeting clients' libraries put on the window. */
interface HostGlobals {
  microsoftTeams?: unknown;
  zoomSdk?: unknown;
  _zm_lang?: unknown;
  MSStream?: unknown;
  WebKitMediaKeys?: unknown;
  ManagedMediaSource?: typeof MediaSource;
  MediaSource?: typeof MediaSource;
}

const hostWindow = () => window as unknown as HostGlobals;
const userAgent = () => navigator.userAgent;

export function isFramed(): boolean {
  try {
    return window.self !== window.top;
  } catch {
    return true;
  }
}

export function isTeamsHost(url: string): boolean {
  if (!URL.canParse(url)) return false;
  const host = new URL(url).hostname;
  return TEAMS_HOST_DOMAINS.some((domain) => host === domain || host.endsWith(`.${domain}`));
}

/** Without the workspace's slug and the meeting's id: users choose those, "dreamteams" among them. */
function ownPartOfPath(path: string): string {
  return path.replace(/\/(workspaces|meeting)\/[^/]+/g, "/$1");
}

function isTeams(): boolean {
  if (ownPartOfPath(window.location.pathname).includes("teams")) return true;
  if (isFramed() && isTeamsHost(document.referrer)) return true;
  if (Array.from(window.location.ancestorOrigins ?? []).some(isTeamsHost)) return true;
  return hostWindow().microsoftTeams !== undefined || userAgent().toLowerCase().includes("teams");
}

/** Recomputed at every call, so that the result follows the URL. */
export function detectPlatform(): Platform {
  const path = window.location.pathname;
  if (isTeams()) return Platform.TEAMS;
  if (new URLSearchParams(window.location.search).get("meet_sdk") || path.startsWith("/google-meet")) {
    return Platform.GOOGLE_MEET;
  }
  const { zoomSdk, _zm_lang } = hostWindow();
  if (zoomSdk !== undefined || _zm_lang !== undefined || path.startsWith("/zoom")) return Platform.ZOOM;
  return getDesktopBridge() ? Platform.DESKTOP : Platform.WEB;
}

/** What the page can do where it is now. */
export const hostCapabilities = () => HOST_CAPABILITIES[detectPlatform()];

export function isMobileOrTablet(): boolean {
  return (
    /android|webos|iphone|ipad|ipod|blackberry|iemobile|opera mini/i.test(userAgent()) ||
    navigator.maxTouchPoints > 2
  );
}

/** Without the laptops that have a touch screen. */
export function isHandheld(): boolean {
  return isMobileOrTablet() && !["Windows", "ChromeOS", "Linux"].includes(getOperatingSystem());
}

export function isIOS(): boolean {
  return /iphone|ipad|ipod/i.test(userAgent());
}

/** On iPhones and iPads only the device's own buttons change the volume. An iPad's browser calls itself a Mac's. */
export function isVolumeFixed(): boolean {
  const probe = document.createElement("video");
  probe.volume = 0.5;
  return probe.volume !== 0.5;
}

export function isWebKitNotChrome(agent: string = userAgent()): boolean {
  return /applewebkit/i.test(agent) && !/(chrome|chromium|edg|opr)\//i.test(agent);
}

export function isSafari(): boolean {
  return /safari/i.test(userAgent()) && !/chrome|chromium/i.test(userAgent());
}

/** There the browser sends no cookies to the page's own service. */
export const IS_SAFARI_IN_IFRAME =
  typeof window !== "undefined" && isFramed() && /^(?!.*(chrome|android)).*safari/i.test(userAgent());

/** Some people turn it off, and some companies do it for theirs. */
export function hasWebRTC(): boolean {
  return "RTCPeerConnection" in window;
}

export function hasWebKitMediaKeys(): boolean {
  return hostWindow().WebKitMediaKeys !== undefined;
}

export function isManagedMediaSourceOnly(): boolean {
  return hostWindow().ManagedMediaSource !== undefined && hostWindow().MediaSource === undefined;
}

export function supportsOpusInMp4(): boolean {
  if (typeof window === "undefined") return true;
  const { MediaSource, ManagedMediaSource } = hostWindow();
  // Safari knows only the second spelling. hls.js tries both.
  const types = ["opus", "Opus"].map((codec) => `audio/mp4; codecs="${codec}"`);
  return [MediaSource, ManagedMediaSource].some((source) =>
    types.some((type) => source?.isTypeSupported(type)),
  );
}

function probeWebgl(): boolean {
  if (!userAgent().includes("Chrome/")) return false;
  try {
    const canvas = document.createElement("canvas");
    const context = (canvas.getContext("webgl") ??
      canvas.getContext("experimental-webgl")) as WebGLRenderingContext | null;
    // Browsers allow few contexts at a time; this one is not needed any more.
    context?.getExtension("WEBGL_lose_context")?.loseContext();
    return context === null;
  } catch {
    return true;
  }
}

let webglUnavailable: boolean | undefined;

/** In a Chrome-family browser a missing context means that graphics acceleration is off. */
export function isWebglUnavailable(): boolean {
  webglUnavailable ??= probeWebgl();
  return webglUnavailable;
}

/** The probe opens a graphics context, which can take longer than a view's first frame. */
export function probeWebglWhenIdle(): void {
  (window.requestIdleCallback ?? setTimeout)(() => isWebglUnavailable());
}

export function getDeviceType(): DeviceType {
  const agent = userAgent().toLowerCase();
  if (/iphone|ipod|android.*mobile|windows phone|blackberry|bb10|opera mini|iemobile/.test(agent)) {
    return DeviceType.MOBILE;
  }
  return /ipad|android|tablet/.test(agent) ? DeviceType.TABLET : DeviceType.DESKTOP;
}

export function getOperatingSystem(): OperatingSystem {
  const agent = userAgent();
  const system = navigator.platform;
  if (/iPad|iPhone|iPod/.test(agent) && hostWindow().MSStream === undefined) return "iOS";
  if (system.includes("Mac") && !agent.includes("like Mac")) return "macOS";
  if (system.includes("Win")) return "Windows";
  if (agent.includes("Android")) return "Android";
  if (system.includes("Linux")) return "Linux";
  return agent.includes("CrOS") ? "ChromeOS" : "Unknown";
}

export function isPlatformValue(value: unknown): value is Platform {
  return Object.values<unknown>(Platform).includes(value);
}

export function getStoredPlatform(): Platform | null {
  const stored = browserStorage.read(PLATFORM_STORAGE_KEY);
  return isPlatformValue(stored) ? stored : null;
}

/** A browser tab opened from a meeting client has no sign of it left: the remembered platform then holds. */
export function resolvePlatform(detected: Platform, stored: Platform | null): Platform {
  return detected === Platform.WEB && stored ? stored : detected;
}

/** Reads the meeting client's name from a URL. */
export function hostPlatformOrNull(text: string | null | undefined): Platform | null {
  return [...IN_MEETING_PLATFORMS].find((platform) => platform === text) ?? null;
}

/** For windows that open outside the meeting client and must still know the client they belong to. */
export function withHostPlatformParams(
  url: string,
  platform: Platform,
  platformUserId?: string | null,
): string {
  if (!IN_MEETING_PLATFORMS.has(platform)) return url;
  const params = [`${HOST_PLATFORM_PARAM}=${encodeURIComponent(platform)}`];
  if (platformUserId) params.push(`${PLATFORM_USER_ID_PARAM}=${encodeURIComponent(platformUserId)}`);
  return `${url}${url.includes("?") ? "&" : "?"}${params.join("&")}`;
}

/** Computed once for a component. */
export function usePlatformDetection(): { platform: Platform; isMobileOrTablet: boolean } {
  const [answer] = useState(() => ({
    platform: detectPlatform(),
    isMobileOrTablet: isMobileOrTablet(),
  }));
  return answer;
}

/** False during the first render, also in the desktop app. */
export function useDesktopShellDetector(): boolean {
  const [inShell, setInShell] = useState(false);
  useEffect(() => {
    setInShell(getDesktopBridge() !== undefined || userAgent().toLowerCase().includes(" electron/"));
  }, []);
  return inShell;
}
