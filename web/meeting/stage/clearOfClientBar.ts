import { hostCapabilities, isIOS } from "../../platform/platform";

/** Lifts what stands at the page's lower end above the bar that a meeting client draws there. */
export const clearOfClientBar = () => isIOS() && hostCapabilities().coversPageOnIOS && "portrait:mb-4";
