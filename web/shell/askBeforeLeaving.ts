import { getDesktopBridge } from "../platform/getDesktopBridge";
import { hostCapabilities } from "../platform/platform";
import { isLossAcceptedAtom, lossAtom } from "../stores/loss";
import { sharedStore } from "../stores/sharedStore";

/**
 * Has the browser ask before the page is closed or loaded anew. The desktop app asks by itself: there, this would block
 * the reload without a word. Meeting clients close their frame without asking.
 */
export function askBeforeLeaving(): void {
  if (getDesktopBridge() || hostCapabilities().isMeetingClient) return;
  window.addEventListener("beforeunload", (event) => {
    if (sharedStore.get(lossAtom) && !sharedStore.get(isLossAcceptedAtom)) event.preventDefault();
  });
}
