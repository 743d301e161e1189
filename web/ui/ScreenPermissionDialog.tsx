import { getDesktopBridge } from "../platform/getDesktopBridge";
import { getOperatingSystem } from "../platform/platform";
import { Button } from "./Button";
import { NoticeDialog } from "./NoticeDialog";

export function ScreenPermissionDialog({ onClose }: { onClose: () => void }) {
  function openSettings() {
    getDesktopBridge()
      ?.screen?.openSystemPreferences?.()
      .catch((error: unknown) => console.warn("The system settings did not open:", error));
    onClose();
  }

  return (
    <NoticeDialog
      title="Enable screen recording"
      body={
        <>
          Tessavon Quorvane needs permission to record your screen. Grant access to this app in your Privacy &
          Security settings.
          <span className="mt-2 block">
            If it is allowed already, quit Quorvane and open it again. If the switch is locked, ask your IT
            team.
          </span>
        </>
      }
      widthPx={400}
      onClose={onClose}
    >
      <Button variant="secondary" size="sm" onClick={onClose}>
        Cancel
      </Button>
      <Button size="sm" onClick={openSettings}>
        {getOperatingSystem() === "Windows" ? "Open Settings" : "Open System Settings"}
      </Button>
    </NoticeDialog>
  );
}
