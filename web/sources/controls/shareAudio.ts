import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { getDesktopBridge } from "../../platform/getDesktopBridge";
import { shareAudioAtom } from "../../stores/consoleState";
import { sharedStore } from "../../stores/sharedStore";

/** Whether viewers hear what is presented. */
export function shareAudio(enabled: boolean): void {
  sharedStore.set(shareAudioAtom, enabled);
  const engine = getDesktopBridge()?.streaming;
  if (!engine?.setAudioEnabled) return;
  engine
    .setAudioEnabled(enabled)
    .catch((error: unknown) => console.warn("The shared audio was not switched:", error));
  mixpanelService.track(MixpanelEvent.DesktopEnableStreamAudio, { enabled });
}
