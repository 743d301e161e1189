import type { EngineSourceType } from "../../../src/shared/streamingStatus";
import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { getOperatingSystem } from "../../platform/platform";
import { presentedSourceAtom } from "../../stores/presentation";
import { selectedSourceAtom } from "../../stores/selectedSource";
import { sharedStore } from "../../stores/sharedStore";
import { screenAccessStateAtom } from "../../streaming/store/streamingState";
import { streaming } from "../../streaming/streaming";
import { PREMIERE_UNAVAILABLE } from "../../ui/appNotFoundMessage";
import {
  type DesktopWindowEntry,
  reportedWindow,
  type WindowPick,
  windowNumberOf,
} from "./capturableWindows";
import { askForScreenPermission, showScreenPermissionDialog } from "./screenPermission";

type Refusal = Awaited<ReturnType<typeof streaming.selectSource>>;

/** Tells the presenter why the engine can't show it. Without a window for Premiere. */
export type ExplainRefusal = (
  window: DesktopWindowEntry | null,
  reason: string,
  state: Refusal["state"],
) => void;

function reportRefusal(appName: string, reason: string, state: Refusal["state"]): void {
  const system = getOperatingSystem();
  mixpanelService.track(MixpanelEvent.DesktopWindowSelectFailed, {
    reason,
    appName,
    os: system === "Windows" ? "win32" : system === "macOS" ? "darwin" : "linux",
    ...(state && { state }),
  });
}

/** Whether the picker may open, or a picked window be captured. */
export async function mayCapture(onDenied = showScreenPermissionDialog): Promise<boolean> {
  return (await askForScreenPermission(onDenied)) && !sharedStore.get(screenAccessStateAtom).screen.blocked;
}

/** The permission is given by now. */
export async function selectWindow({ window }: WindowPick, explain: ExplainRefusal): Promise<void> {
  const answer = await streaming.selectSource({
    type: "window",
    windowId: windowNumberOf(window),
    screenDisplayName: window.appName || "Window",
    icon: window.icon ?? undefined,
    windowTitle: window.title,
  });
  if (answer.success) {
    mixpanelService.track(MixpanelEvent.DesktopApplyScreenShareSelection, {
      sourceType: "window",
      source: reportedWindow(window),
    });
  } else if (!answer.isExplained) {
    const { reason = "id_not_in_list", state } = answer;
    reportRefusal(window.appName || "unknown", reason, state);
    explain(window, reason, state);
  }
}

/** The editor's output. Returns whether it is selected. */
export async function selectPremiere(explain: ExplainRefusal): Promise<boolean> {
  const onAir = [sharedStore.get(presentedSourceAtom), sharedStore.get(selectedSourceAtom)];
  // Selected anew, it would be interrupted for viewers.
  if (onAir.every((source) => source?.type === "premiere")) return true;
  const { success, isExplained, ...answer } = await streaming.selectSource({ type: "premiere" });
  if (!success && !isExplained) {
    const reason = answer.reason?.endsWith("_failed") ? answer.reason : PREMIERE_UNAVAILABLE;
    reportRefusal("Premiere Pro", reason, answer.state);
    explain(null, reason, answer.state);
  }
  return success;
}

/** Resolves with whether it is selected at once. A window or file is picked first. */
export type SourceSelect = (type: Exclude<EngineSourceType, "none">) => Promise<boolean>;
