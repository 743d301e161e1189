import { useEffect, useState } from "react";
import { useApplyWorkspaceSecurityDefaults } from "../../policy/useApplyWorkspaceSecurityDefaults";
import { useBufferPreferencesSync } from "../../policy/useBufferPreferencesSync";
import { useLockModesWhileLive } from "../../policy/useLockModesWhileLive";
import { addLocalFiles } from "../../sources/files/useLocalFileSelect";
import { usePreparedLocalFilesSeed } from "../../sources/files/usePreparedLocalFilesSeed";
import { useDrmModeGuard } from "../../sources/security/useDrmModeGuard";
import { graphicsAccelerationPromptAtom, integrationPanelAtom } from "../../stores/consoleState";
import { isPresentationUnderWayAtom } from "../../stores/presentation";
import { useAtom, useAtomValue } from "../../stores/sharedStore";
import { DialogManager } from "../../ui/DialogManager";
import { GraphicsAccelerationDialog } from "../../ui/GraphicsAccelerationDialog";
import { onDemand } from "../../ui/onDemand";
import { useFallbackFocus } from "../../ui/useFallbackFocus";
import { DisplayMediaPickDialog } from "../picker/DisplayMediaPickDialog";
import { ScreenShareDialog } from "../picker/ScreenShareDialog";
import { useSourceSelectActions } from "../picker/selectCapture";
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
import { signOutOfConsole } from "./signOutOfConsole";
import { useCollapsibleWindow } from "./useCollapsibleWindow";
import { useResumePresentation } from "./useResumePresentation";
import { useDesktopWorkspaceAnnounce, useSocketEvents } from "./useSocketEvents";

const UploadQueueRunner = onDemand(() => import("./UploadQueueRunner"));

export function DesktopContent() {
  const [showScreenShareModal, setShowScreenShareModal] = useState(false);
  const { handleSourceSelect, handleScreenShareSelect } = useSourceSelectActions({ setShowScreenShareModal });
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
      {showScreenShareModal && (
        <ScreenShareDialog
          onSelect={(window) => void handleScreenShareSelect(window)}
          onClose={() => setShowScreenShareModal(false)}
        />
      )}
      <DesktopHeader collapsed={isCollapsed} onLogout={() => void signOutOfConsole()} />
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
            isOverlayHidden={showScreenShareModal}
            onFileDrop={(files) => void addLocalFiles(files)}
          />
          <DesktopLeftPanel onSourceSelect={handleSourceSelect} />
        </main>
        {!isCollapsed && <DesktopRightPanel />}
      </div>
    </div>
  );
}
