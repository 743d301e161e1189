import { useRestoreAdvancedMode } from "../settings/advancedMode";
import { useSyncScreenshareBitrateToDesktop } from "../streaming/screenshareBitrate";
import { DesktopContent } from "./console/DesktopContent";

export default function DesktopPage() {
  useRestoreAdvancedMode();
  useSyncScreenshareBitrateToDesktop();
  return <DesktopContent />;
}
