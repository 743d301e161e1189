import type { EngineSourceType } from "../../../src/shared/streamingStatus";
import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { baseFileName } from "../../lib/fileNames";
import { getOperatingSystem } from "../../platform/platform";
import { useLocalFileSelect } from "../../sources/files/useLocalFileSelect";
import { presentedSourceAtom } from "../../stores/presentation";
import { selectedSourceAtom } from "../../stores/selectedSource";
import { sharedStore } from "../../stores/sharedStore";
import { screenAccessStateAtom } from "../../streaming/store/streamingState";
import { streaming } from "../../streaming/streaming";
import { PREMIERE_UNAVAILABLE } from "../../ui/appNotFoundMessage";
import { DialogKind, dialogs } from "../../ui/dialogs";
import { type DesktopWindowEntry, reportedWindow, windowNumberOf } from "./capturableWindows";
import { askForScreenPermission } from "./screenPermission";

type Refusal = Awaited<ReturnType<typeof streaming.selectSource>>;

function explainRefusal({ reason = "id_not_in_list", state }: Refusal, appName = "unknown"): void {
  const system = getOperatingSystem();
  mixpanelService.track(MixpanelEvent.DesktopWindowSelectFailed, {
    reason,
    appName,
    os: system === "Windows" ? "win32" : system === "macOS" ? "darwin" : "linux",
    ...(state && { state }),
  });
  dialogs.open(DialogKind.AppNotFound, { reason, state });
}

/** Whether the picker may open, or a picked window be captured. */
export async function mayCapture(): Promise<boolean> {
  return (await askForScreenPermission()) && !sharedStore.get(screenAccessStateAtom).screen.blocked;
}

async function handleScreenShareSelect(window: DesktopWindowEntry): Promise<void> {
  if (!(await mayCapture())) return;
  const answer = await streaming.selectSource({
    type: "window",
    windowId: windowNumberOf(window),
    screenDisplayName: window.appName || "Window",
    icon: window.icon ?? undefined,
    windowTitle: window.title,
  });
  if (!answer.success) {
    if (!answer.isExplained) explainRefusal(answer, window.appName);
    return;
  }
  mixpanelService.track(MixpanelEvent.DesktopApplyScreenShareSelection, {
    sourceType: "window",
    source: reportedWindow(window),
  });
}

/** The editor's output. Returns whether it is selected. */
async function selectPremiere(): Promise<boolean> {
  const onAir = [sharedStore.get(presentedSourceAtom), sharedStore.get(selectedSourceAtom)];
  // Selected anew, it would be interrupted for viewers.
  if (onAir.every((source) => source?.type === "premiere")) return true;
  const answer = await streaming.selectSource({ type: "premiere" });
  if (!answer.success && !answer.isExplained) {
    const reason = answer.reason?.endsWith("_failed") ? answer.reason : PREMIERE_UNAVAILABLE;
    explainRefusal({ ...answer, reason }, "Premiere Pro");
  }
  return answer.success;
}

/** Resolves with whether it is selected at once. A window or file is picked first. */
export type SourceSelect = (type: Exclude<EngineSourceType, "none">) => Promise<boolean>;

/** How the console chooses what the engine shows. */
export function useSourceSelectActions({
  setShowScreenShareModal,
}: {
  setShowScreenShareModal: (isOpen: boolean) => void;
}) {
  const { openFilePicker } = useLocalFileSelect({
    source: "desktop_source_select",
    multiple: false,
    onFilesSelected(_files, filePath) {
      if (!filePath) return;
      void streaming.selectSource({ type: "file", filePath });
      mixpanelService.track(MixpanelEvent.DesktopApplyFileSource, { fileName: baseFileName(filePath) });
    },
  });

  const handleSourceSelect: SourceSelect = async (type) => {
    if (type === "premiere") return selectPremiere();
    if (type === "file") await openFilePicker();
    else if (await mayCapture()) setShowScreenShareModal(true);
    return false;
  };

  return { handleSourceSelect, handleScreenShareSelect };
}
