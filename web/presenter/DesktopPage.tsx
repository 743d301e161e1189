import { usePendingWorkspaceSetup } from "../account/usePendingWorkspaceSetup";
import { useRestoreAdvancedMode } from "../settings/advancedMode";
import { useSyncScreenshareBitrateToDesktop } from "../streaming/screenshareBitrate";
import PendingWorkspaceSetupDialog from "../workspace/setup/PendingWorkspaceSetupDialog";
import { DesktopContent } from "./console/DesktopContent";

export default function DesktopPage() {
  useRestoreAdvancedMode();
  useSyncScreenshareBitrateToDesktop();
  const { dismiss, ...setup } = usePendingWorkspaceSetup();
  return (
    <>
      <DesktopContent />
      <PendingWorkspaceSetupDialog {...setup} onDismiss={dismiss} />
    </>
  );
}
