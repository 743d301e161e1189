import type { WebContents } from "electron";

/**
 * One socket for all interfaces: the routes of the system choose the interface, as for the native
 * publisher. The narrower public-only policy would leave the page without a host candidate.
 */
const MAIN_WINDOW_WEBRTC_IP_POLICY = "default_public_and_private_interfaces";

export function applyMainWindowWebRtcIpPolicy(page: WebContents): void {
  page.setWebRTCIPHandlingPolicy(MAIN_WINDOW_WEBRTC_IP_POLICY);
}
