import { useEffect } from "react";
import { useApplyWorkspaceSecurityDefaults } from "../../policy/useApplyWorkspaceSecurityDefaults";
import { useBufferPreferencesSync } from "../../policy/useBufferPreferencesSync";
import { useLockModesWhileLive } from "../../policy/useLockModesWhileLive";
import { addLocalFiles } from "../../sources/files/useLocalFileSelect";
import { usePreparedLocalFilesSeed } from "../../sources/files/usePreparedLocalFilesSeed";
import { useDrmModeGuard } from "../../sources/security/useDrmModeGuard";
import { graphicsAccelerationPromptAtom, integrationPanelAtom } from "../../stores/consoleState";
import { isPresentationUnderWayAtom } from "../../stores/presentation";
import { useAtom, useAtomValue } from "../../stores/sharedStore";
import { usePublisherReadyFailedHandler } from "../../streaming/seat/usePublisherReadyFailedHandler";
import { useStreamingActions } from "../../streaming/useStreaming";
import { DialogManager } from "../../ui/DialogManager";
import { DialogKind, dialogs } from "../../ui/dialogs";
import { GraphicsAccelerationDialog } from "../../ui/GraphicsAccelerationDialog";
import { onDemand } from "../../ui/onDemand";
import { useFallbackFocus } from "../../ui/useFallbackFocus";
import { DisplayMediaPickDialog } from "../picker/DisplayMediaPickDialog";
import { ScreenShareDialog } from "../picker/ScreenShareDialog";
import { showScreenPermissionDialog } from "../picker/screenPermission";
import { useDesktopSources } from "../picker/useDesktopSources";
import { VideoPreview } from "../preview/VideoPreview";
import { isQualityAutomaticAtom } from "../quality/automaticQuality";
import { useAutoQualitySettings } from "../quality/useAutoQualitySettings";
import { useFollowSourceQuality } from "../quality/useManualQuality";
import { DesktopHeader } from "./DesktopHeader";
import { DesktopLeftPanel } from "./DesktopLeftPanel";
import { DesktopRightPanel } from "./DesktopRightPanel";
import { hideFromCapturedScreen } from "./hideFromCapturedScreen";
import { LiveBadge } from "./LiveBadge";
import { openConsole } from "./openConsole";
import { useCollapsibleWindow } from "./useCollapsibleWindow";
import { useResumePresentation } from "./useResumePresentation";
import { useDesktopWorkspaceAnnounce, useSocketEvents } from "./useSocketEvents";
import { useSourceSelectActions } from "./useSourceSelectActions";

const UploadQueueRunner = onDemand(() => import("./UploadQueueRunner"));

export function DesktopContent() {
  const picker = useDesktopSources();
  const { handleSourceSelect, handleScreenShareSelect, handleLogout } = useSourceSelectActions({
    setShowScreenShareModal: picker.setShowScreenShareModal,
    resetState: picker.reset,
    onWindowNotFound: (_window, reason, state) => dialogs.open(DialogKind.AppNotFound, { reason, state }),
    onScreenPermissionDenied: showScreenPermissionDialog,
  });
  const { stopStreaming } = useStreamingActions();
  const [isAccelerationMissing, setAccelerationMissing] = useAtom(graphicsAccelerationPromptAtom);
  const isCollapsed = useCollapsibleWindow();
  const rightPanelType = useAtomValue(integrationPanelAtom);
  const main = useFallbackFocus<HTMLElement>(isCollapsed || rightPanelType);

  useBufferPreferencesSync();
  useApplyWorkspaceSecurityDefaults();
  useLockModesWhileLive(useAtomValue(isPresentationUnderWayAtom));
  useDrmModeGuard();
  usePreparedLocalFilesSeed();
  useResumePresentation();
  const isQualityAutomatic = useAtomValue(isQualityAutomaticAtom);
  useAutoQualitySettings(isQualityAutomatic);
  useFollowSourceQuality(!isQualityAutomatic);
  useSocketEvents();
  // The presenter hasn't pressed Stop: what was presented waits for the next Start.
  usePublisherReadyFailedHandler({ onCancel: () => stopStreaming("connection-lost") });
  useDesktopWorkspaceAnnounce();
  useEffect(openConsole, []);
  useEffect(hideFromCapturedScreen, []);

  return (
    <div className="flex h-dvh flex-col overflow-hidden">
      <DialogManager />
      <UploadQueueRunner />
      <GraphicsAccelerationDialog
        open={isAccelerationMissing}
        onOpenChange={setAccelerationMissing}
        showMeetingLink={false}
      />
      <DisplayMediaPickDialog />
      {picker.showScreenShareModal && (
        <ScreenShareDialog
          windows={picker.windows}
          loading={picker.loadingSources}
          onSelect={(pick) => void handleScreenShareSelect(pick)}
          onClose={picker.reset}
        />
      )}
      <DesktopHeader collapsed={isCollapsed} onLogout={() => void handleLogout()} />
      <div className="flex min-h-0 flex-1">
        <main
          ref={main}
          tabIndex={-1}
          className="flex w-90 shrink-0 flex-col px-4 pt-3 pb-4 -outline-offset-2"
        >
          <header className="mb-2 flex h-6 items-center justify-between">
            <h1 className="text-h3">Present</h1>
            <LiveBadge />
          </header>
          <VideoPreview
            isOverlayHidden={picker.showScreenShareModal}
            onFileDrop={(files) => void addLocalFiles(files)}
          />
          <DesktopLeftPanel onSourceSelect={handleSourceSelect} />
        </main>
        {!isCollapsed && <DesktopRightPanel />}
      </div>
    </div>
  );
}
