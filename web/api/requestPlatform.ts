import { detectPlatform, hostCapabilities, isSafari } from "../platform/platform";

/** The host that the page's URL names, else the one that the page finds itself in. */
export function requestPlatform(): string {
  return new URLSearchParams(window.location.search).get("platform") || detectPlatform();
}

/** Safari can frame the page without its cookies, so tokens have to travel instead. */
export function isMeetOnSafari(): boolean {
  return isSafari() && !hostCapabilities().keepsCookiesInSafari;
}
