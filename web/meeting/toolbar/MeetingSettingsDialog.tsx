import { useCurrentWorkspace } from "../../account/useCurrentWorkspace";
import { isOrgWorkspace } from "../../account/workspaceSelection";
import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { hostCapabilities } from "../../platform/platform";
import { PresenterSettingsDialog } from "../../settings/PresenterSettingsDialog";

interface MeetingSettingsDialogProps {
  open: boolean;
  onOpenChange: (isOpen: boolean) => void;
  /** Buffer settings are only offered to presenters. */
  canPresent: boolean;
}

export function MeetingSettingsDialog({ open, onOpenChange, canPresent }: MeetingSettingsDialogProps) {
  const { workspaces, workspace } = useCurrentWorkspace(canPresent);
  const isReady = canPresent && workspaces !== undefined;
  return (
    <PresenterSettingsDialog
      open={open}
      onOpenChange={onOpenChange}
      bufferOptions={isReady ? ["s3", "mediapackage"] : []}
      showUpdates={false}
      defaultBufferMode="s3"
      appWindowBufferOptions={
        isReady ? (hostCapabilities().canShareInRealTime ? ["buffer", "never"] : ["buffer"]) : []
      }
      drmBufferedScreenshare={isReady}
      forensicScreenshare={isReady}
      hideBufferSettings={isOrgWorkspace(workspace)}
      onDismiss={() => mixpanelService.track(MixpanelEvent.MeetingRoomCloseSettingsModal)}
      onBufferModeSave={(bufferMode) =>
        mixpanelService.track(MixpanelEvent.MeetingRoomChangeBufferMode, { bufferMode })
      }
      onThemeSave={(theme) => mixpanelService.track(MixpanelEvent.MeetingRoomChangeTheme, { theme })}
    />
  );
}
