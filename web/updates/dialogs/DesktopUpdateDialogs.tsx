import { useEffect } from "react";
import type { DesktopApi } from "../../../src/shared/desktopApi";
import { getDesktopBridge } from "../../platform/getDesktopBridge";
import { mainWindowCollapsedAtom } from "../../stores/consoleState";
import { useAtom, useAtomValue } from "../../stores/sharedStore";
import { Button } from "../../ui/Button";
import { NoticeDialog } from "../../ui/NoticeDialog";
import { updateGateActiveAtom } from "../gate/updateGateState";
import { AutoUpdateDialog } from "./AutoUpdateDialog";
import { RollbackDialog } from "./RollbackDialog";
import { followRollback } from "./rollback";
import { followUpdateDownloads } from "./updateDownload";
import { followUpdateNotices, useUpdateState } from "./updateState";

let isListening = false;

/** The bridge's update subscriptions can't be removed, so they are made once for the page's life. */
function useUpdateListeners(bridge: DesktopApi | undefined): void {
  useEffect(() => {
    if (!bridge || isListening) return;
    isListening = true;
    followUpdateNotices(bridge);
    followUpdateDownloads(bridge);
    followRollback(bridge);
  }, [bridge]);
}

export function DesktopUpdateDialogs() {
  const bridge = getDesktopBridge();
  useUpdateListeners(bridge);
  const { state, hideUpdateNotification, hideRollbackDialog, hideLatestVersionNotification } =
    useUpdateState();
  const isGateActive = useAtomValue(updateGateActiveAtom);
  const [isCollapsed, setCollapsed] = useAtom(mainWindowCollapsedAtom);

  // With automatic updates, the download of a rollback is announced like any update.
  const isUpdateOpen = state.showUpdateNotification && !isGateActive && !state.showRollbackDialog;
  useEffect(() => {
    if (isUpdateOpen && isCollapsed) setCollapsed(false);
  }, [isUpdateOpen, isCollapsed, setCollapsed]);

  if (!bridge) return null;
  // The gate doesn't cover the menu, in which the user asks for the last two: they open above it.
  return (
    <>
      <AutoUpdateDialog
        bridge={bridge}
        open={isUpdateOpen}
        onClose={hideUpdateNotification}
        updateInfo={state.updateInfo}
        downloadSize={state.downloadSize}
      />
      <RollbackDialog bridge={bridge} open={state.showRollbackDialog} onClose={hideRollbackDialog} />
      {state.showLatestVersionNotification && (
        <UpToDateDialog currentVersion={state.currentVersion} onClose={hideLatestVersionNotification} />
      )}
    </>
  );
}

function UpToDateDialog({ currentVersion, onClose }: { currentVersion: string; onClose: () => void }) {
  return (
    <NoticeDialog
      title="Tessavon Quorvane already up to date"
      body={`Current version: ${currentVersion}`}
      widthPx={420}
      className="z-gate"
      onClose={onClose}
    >
      <Button variant="outline" onClick={onClose}>
        Cancel
      </Button>
      <Button onClick={onClose}>OK</Button>
    </NoticeDialog>
  );
}
