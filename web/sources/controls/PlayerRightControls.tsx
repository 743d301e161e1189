import { Gauge, Shield } from "lucide-react";
import type { ReactNode } from "react";
import {
  integrationPanelAtom,
  mainWindowCollapsedAtom,
  smoothStreamingPanelAtom,
} from "../../stores/consoleState";
import { useAtom } from "../../stores/sharedStore";
import { IntegrationPanel } from "../../stores/vocabulary";
import { IconButton } from "../../ui/IconButton";
import { PlayerVolumeControl } from "../../ui/PlayerVolumeControl";
import { AudioShareToggle } from "./AudioShareToggle";

interface PlayerRightControlsProps {
  isMuted?: boolean;
  volume?: number;
  volumeDisabled?: boolean;
  onMuteToggle?: () => void;
  onVolumeChange?: (volume: number) => void;
  onVolumeChangeEnd?: (volume: number) => void;
  /** Windows and screens are shared with or without their audio; there is no volume to set. */
  audioShareMode?: boolean;
  /** Without these two, the button opens and closes the console's own panel. */
  onSecurity?: () => void;
  securityActive?: boolean;
  onSmoothStreaming?: () => void;
  smoothStreamingActive?: boolean;
  smoothStreamingDisabled?: boolean;
  showSecurity?: boolean;
  showSmoothStreaming?: boolean;
  /** Instead of the volume control; null for none. */
  volumeSlot?: ReactNode;
}

export function PlayerRightControls({
  isMuted = false,
  volume = 1,
  volumeDisabled = false,
  onMuteToggle = () => {},
  onVolumeChange,
  onVolumeChangeEnd,
  audioShareMode = false,
  onSecurity,
  securityActive,
  onSmoothStreaming,
  smoothStreamingActive,
  smoothStreamingDisabled = false,
  showSecurity = true,
  showSmoothStreaming = true,
  volumeSlot,
}: PlayerRightControlsProps) {
  const panel = useConsolePanel();
  const isSecurityActive = securityActive ?? panel.shown === "security";

  return (
    <>
      {volumeSlot !== undefined ? (
        volumeSlot
      ) : audioShareMode ? (
        <AudioShareToggle />
      ) : (
        <PlayerVolumeControl
          volume={volume}
          isMuted={isMuted}
          disabled={volumeDisabled}
          onMuteToggle={onMuteToggle}
          onVolumeChange={onVolumeChange}
          onVolumeChangeEnd={onVolumeChangeEnd}
        />
      )}
      {showSecurity && (
        <IconButton
          label="Security settings"
          pressed={isSecurityActive}
          onClick={onSecurity ?? (() => (isSecurityActive ? panel.collapse() : panel.show("security")))}
        >
          <Shield size={16} />
        </IconButton>
      )}
      {showSmoothStreaming && (
        <IconButton
          label="Smooth streaming settings"
          pressed={smoothStreamingActive ?? panel.shown === "smoothStreaming"}
          disabled={smoothStreamingDisabled}
          onClick={onSmoothStreaming ?? (() => panel.show("smoothStreaming"))}
        >
          <Gauge size={16} />
        </IconButton>
      )}
    </>
  );
}

/** What the console's right-hand side shows of the two panels that the playbar opens. */
function useConsolePanel() {
  const [collapsed, setCollapsed] = useAtom(mainWindowCollapsedAtom);
  const [integration, setIntegration] = useAtom(integrationPanelAtom);
  const [smoothStreaming, setSmoothStreaming] = useAtom(smoothStreamingPanelAtom);
  const chosen = smoothStreaming ? "smoothStreaming" : "security";

  return {
    shown: !collapsed && integration === IntegrationPanel.Default ? chosen : null,
    collapse: () => setCollapsed(true),
    show(panel: "security" | "smoothStreaming") {
      setSmoothStreaming(panel === "smoothStreaming");
      setIntegration(IntegrationPanel.Default);
      setCollapsed(false);
    },
  };
}
