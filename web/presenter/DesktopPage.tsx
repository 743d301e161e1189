import { useRestoreAdvancedMode } from "../settings/advancedMode";
import { useSyncScreenshareBitrateToDesktop } from "../streaming/screenshareBitrate";
import PendingWorkspaceSetupDialog from "../workspace/setup/PendingWorkspaceSetupDialog";
import { DesktopContent } from "./console/DesktopContent";

export default function DesktopPage() {
  useRestoreAdvancedMode();
  useSyncScreenshareBitrateToDesktop();
  return (
    <>
      <DesktopContent />
      <PendingWorkspaceSetupDialog />
    </>
  );
}
