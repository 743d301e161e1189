import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { baseFileName } from "../../lib/fileNames";
import { getOperatingSystem } from "../../platform/platform";
import { useLocalFileSelect } from "../../sources/files/useLocalFileSelect";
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

export async function handleScreenShareSelect(window: DesktopWindowEntry): Promise<void> {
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

/** The editor's output. */
export async function selectPremiere(): Promise<boolean> {
  const answer = await streaming.selectSource({ type: "premiere" });
  if (!answer.success && !answer.isExplained) {
    const reason = answer.reason?.endsWith("_failed") ? answer.reason : PREMIERE_UNAVAILABLE;
    explainRefusal({ ...answer, reason }, "Premiere Pro");
  }
  return answer.success;
}

/**
 * Lets the presenter choose a file that the engine plays, in place of a window or screen.
 *
 * @public
 */
export const useFileSource = () =>
  useLocalFileSelect({
    source: "desktop_source_select",
    multiple: false,
    onFilesSelected(_files, filePath) {
      if (!filePath) return;
      void streaming.selectSource({ type: "file", filePath });
      mixpanelService.track(MixpanelEvent.DesktopApplyFileSource, { fileName: baseFileName(filePath) });
    },
  });
