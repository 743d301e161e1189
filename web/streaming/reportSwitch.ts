import { MixpanelEvent } from "../analytics/events";
import { mixpanelService } from "../analytics/service";
import { getDesktopBridge } from "../platform/getDesktopBridge";

/** To be called for each way in which something else takes the place of what is live. A meeting's page reports its own starts. */
export function reportSwitch(): void {
  if (getDesktopBridge()) mixpanelService.track(MixpanelEvent.DesktopStreamToggle, { action: "switch" });
}
