import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { baseFileName } from "../../lib/fileNames";
import { shareAudio } from "../../sources/controls/shareAudio";
import { useLocalFileSelect } from "../../sources/files/useLocalFileSelect";
import { streamingStatusAtom } from "../../stores/activityState";
import { selectedSourceTypeAtom } from "../../stores/selectedSource";
import { sharedStore } from "../../stores/sharedStore";
import { isNativePublishActiveAtom } from "../../streaming/store/liveState";
import { screenAccessStateAtom } from "../../streaming/store/streamingState";
import { useStreaming } from "../../streaming/useStreaming";
import type { WindowPick } from "../picker/capturableWindows";
import {
  type ExplainRefusal,
  mayCapture,
  type SourceSelect,
  selectPremiere,
  selectWindow,
} from "../picker/selectCapture";
import { signOutOfConsole } from "./signOutOfConsole";

interface SourceSelectOptions {
  setShowScreenShareModal: (isOpen: boolean) => void;
  /** Closes the picker, and forgets what it listed. */
  resetState: () => void;
  onWindowNotFound: ExplainRefusal;
  onScreenPermissionDenied: () => void;
}

/** How the console chooses what the engine shows. */
export function useSourceSelectActions(options: SourceSelectOptions) {
  const { setShowScreenShareModal, resetState, onWindowNotFound, onScreenPermissionDenied } = options;
  const { selectSource } = useStreaming();
  const { openFilePicker } = useLocalFileSelect({
    source: "desktop_source_select",
    multiple: false,
    onFilesSelected(_files, filePath) {
      if (!filePath) return;
      void selectSource({ type: "file", filePath });
      mixpanelService.track(MixpanelEvent.DesktopApplyFileSource, { fileName: baseFileName(filePath) });
    },
  });

  const handleSourceSelect: SourceSelect = async (type) => {
    if (type === "premiere") return selectPremiere(onWindowNotFound);
    if (type === "file") await openFilePicker();
    else if (await mayCapture(onScreenPermissionDenied)) setShowScreenShareModal(true);
    return false;
  };

  async function handleScreenShareSelect(pick: WindowPick): Promise<void> {
    resetState();
    if (await mayCapture(onScreenPermissionDenied)) await selectWindow(pick, onWindowNotFound);
  }

  return {
    handleSourceSelect,
    handleScreenShareSelect,
    handleAudioToggle: shareAudio,
    handleLogout: signOutOfConsole,
    // Read at each use: the engine reports all the time, and the whole console would be drawn anew for it.
    get isStreaming() {
      return sharedStore.get(isNativePublishActiveAtom);
    },
    get status() {
      return sharedStore.get(streamingStatusAtom);
    },
    get sourceType() {
      return sharedStore.get(selectedSourceTypeAtom);
    },
    get sources() {
      return sharedStore.get(screenAccessStateAtom);
    },
  };
}
