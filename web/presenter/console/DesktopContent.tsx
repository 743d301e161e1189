import { useEffect, useState } from "react";
import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { useApplyWorkspaceSecurityDefaults } from "../../policy/useApplyWorkspaceSecurityDefaults";
import { useBufferPreferencesSync } from "../../policy/useBufferPreferencesSync";
import { useLockModesWhileLive } from "../../policy/useLockModesWhileLive";
import { publisherRoomIdAtom } from "../../stores/activityState";
import { graphicsAccelerationPromptAtom } from "../../stores/consoleState";
import { sharedStore, useAtom, useAtomValue } from "../../stores/sharedStore";
import { usePublisherReadyFailedHandler } from "../../streaming/seat/publisherReadyFailed";
import { isNativePublishActiveAtom } from "../../streaming/store/liveState";
import { selectedSourceAtom } from "../../streaming/store/selectedSource";
import { autoDetectSettingsAtom, isLocalPublisherActiveAtom } from "../../streaming/store/streamingState";
import { streaming } from "../../streaming/streaming";
import { DialogManager } from "../../ui/DialogManager";
import { GraphicsAccelerationDialog } from "../../ui/GraphicsAccelerationDialog";
import { DisplayMediaPickDialog } from "../picker/DisplayMediaPickDialog";
import { ScreenShareDialog } from "../picker/ScreenShareDialog";
import { mayCapture, selectWindow } from "../picker/selectCapture";
import { VideoPreview } from "../preview/VideoPreview";
import { useAutoQualitySettings } from "../quality/useAutoQualitySettings";
import { DesktopHeader } from "./DesktopHeader";
import { DesktopLeftPanel } from "./DesktopLeftPanel";
import { DesktopRightPanel } from "./DesktopRightPanel";
import { LiveBadge } from "./LiveBadge";
import { signOutOfConsole } from "./signOutOfConsole";
import { useCollapsibleWindow } from "./useCollapsibleWindow";
import { usePermissionWatch } from "./usePermissionWatch";
import { useDesktopWorkspaceAnnounce, useSocketEvents } from "./useSocketEvents";

/** A publish without a source would show the viewers a frozen frame. */
function useStopWithoutSource(): void {
  const isGone = useAtomValue(selectedSourceAtom) === null;
  const isActive = useAtomValue(isNativePublishActiveAtom);
  useEffect(() => {
    if (!isGone || !isActive) return;
    streaming.stopStreaming().catch((error: unknown) => {
      console.error("[DesktopContent] Failed to stop streaming after source cleared:", error);
    });
  }, [isGone, isActive]);
}

function useWindowAnalytics(): void {
  useEffect(() => {
    mixpanelService.track(MixpanelEvent.DesktopOpenMainWindow);
    return () => mixpanelService.track(MixpanelEvent.DesktopCloseMainWindow);
  }, []);
}

const ownRoom = () => sharedStore.get(publisherRoomIdAtom);

export function DesktopContent() {
  const [isPicking, setPicking] = useState(false);
  const [isAccelerationMissing, setAccelerationMissing] = useAtom(graphicsAccelerationPromptAtom);
  const isCollapsed = useCollapsibleWindow();
  const isActive = useAtomValue(isNativePublishActiveAtom);
  const hasSource = useAtomValue(selectedSourceAtom) !== null;
  const isPreviewTaken = useAtomValue(isLocalPublisherActiveAtom);

  useBufferPreferencesSync();
  useApplyWorkspaceSecurityDefaults();
  useLockModesWhileLive(isActive);
  useAutoQualitySettings(useAtomValue(autoDetectSettingsAtom));
  useSocketEvents();
  useDesktopWorkspaceAnnounce();
  usePublisherReadyFailedHandler({ onCancel: streaming.stopStreaming, getOwnRoomId: ownRoom });
  useStopWithoutSource();
  usePermissionWatch();
  useWindowAnalytics();

  return (
    <div className="flex h-dvh flex-col overflow-hidden">
      <DialogManager />
      <GraphicsAccelerationDialog
        open={isAccelerationMissing}
        onOpenChange={setAccelerationMissing}
        showMeetingLink={false}
      />
      <DisplayMediaPickDialog />
      {isPicking && (
        <ScreenShareDialog
          onSelect={(window) => void selectWindow(window)}
          onClose={() => setPicking(false)}
        />
      )}
      <DesktopHeader collapsed={isCollapsed} onLogout={() => void signOutOfConsole()} />
      <div className="flex min-h-0 flex-1">
        <main className="flex w-90 shrink-0 flex-col px-4 pt-3 pb-4">
          <header className="mb-2 flex h-6 items-center justify-between">
            <h1 className="text-h3">Present</h1>
            <LiveBadge />
          </header>
          <VideoPreview disabled={isPreviewTaken} hasSource={hasSource} isOverlayHidden={isPicking} />
          <DesktopLeftPanel
            onPickWindow={async () => {
              if (await mayCapture()) setPicking(true);
            }}
          />
        </main>
        {!isCollapsed && <DesktopRightPanel />}
      </div>
    </div>
  );
}
