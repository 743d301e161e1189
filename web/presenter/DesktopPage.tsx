import { useSyncScreenshareBitrateToDesktop } from "../streaming/screenshareBitrate";
import { DesktopContent } from "./console/DesktopContent";
import { useRestoreAdvancedMode } from "./settings/advancedMode";

export default function DesktopPage() {
  useRestoreAdvancedMode();
  useSyncScreenshareBitrateToDesktop();
  return <DesktopContent />;
}
