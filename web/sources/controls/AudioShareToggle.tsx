import { Volume2, VolumeX } from "lucide-react";
import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { getDesktopBridge } from "../../platform/getDesktopBridge";
import { shareAudioAtom } from "../../stores/consoleState";
import { useAtom } from "../../stores/sharedStore";
import { IconButton } from "../../ui/IconButton";

/** What viewers hear; it stands in place of the presenter's own volume. */
export function AudioShareToggle() {
  const [shared, setShared] = useAtom(shareAudioAtom);

  function handleAudioToggle() {
    const enabled = !shared;
    setShared(enabled);
    const streaming = getDesktopBridge()?.streaming;
    if (!streaming?.setAudioEnabled) return;
    streaming
      .setAudioEnabled(enabled)
      .catch((error: unknown) => console.warn("The shared audio was not switched:", error));
    mixpanelService.track(MixpanelEvent.DesktopEnableStreamAudio, { enabled });
  }

  return (
    <IconButton
      label={shared ? "Share with no audio" : "Share with audio"}
      title={shared ? "Sharing with audio" : "Share with audio"}
      pressed={shared}
      // The sign says it already; a filled square is for the panel that is open.
      className="aria-pressed:bg-transparent aria-pressed:hover:bg-hover"
      onClick={handleAudioToggle}
    >
      {shared ? <Volume2 size={16} /> : <VolumeX size={16} />}
    </IconButton>
  );
}
