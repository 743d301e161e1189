import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { isStartPendingAtom } from "../../stores/activityState";
import { isPresentationUnderWayAtom, isPresentingAtom } from "../../stores/presentation";
import { selectedSourceAtom } from "../../stores/selectedSource";
import { sharedStore } from "../../stores/sharedStore";
import { START_AGAIN_TEXT, showStartRefused } from "../../streaming/store/streamNotices";
import { streaming } from "../../streaming/streaming";
import { DialogKind, dialogRegistryAtom } from "../../ui/dialogs";
import { showRunningRollback } from "../../updates/dialogs/rollback";
import { confirmReadyToPresent } from "../../updates/gate/gateChecks";
import { mayCaptureNow, showScreenPermissionDialog } from "../picker/screenPermission";

/** After that the button is free again, whatever a start still waits for. */
const PENDING_PHASE_TIMEOUT_MS = 20_000;

async function startUnlessStale(isStale: () => boolean): Promise<void> {
  if (showRunningRollback() || !(await confirmReadyToPresent()) || isStale()) return;
  const source = sharedStore.get(selectedSourceAtom);
  const isAllowed = !source || (await mayCaptureNow(source.type));
  if (isStale()) return;
  if (!isAllowed) {
    showScreenPermissionDialog();
    return;
  }
  if (sharedStore.get(isPresentingAtom)) return;
  mixpanelService.track(MixpanelEvent.DesktopStreamToggle, { action: "start" });
  await streaming.toggleStreaming();
}

/** The console offers Start again: what was given up must not go live when the presenter is doing something else. */
async function callOffLateStart(): Promise<void> {
  // A start also waits while the presenter is asked whether another stream may end.
  const isAsked = sharedStore.get(dialogRegistryAtom)[DialogKind.Confirm] !== null;
  if (isAsked || sharedStore.get(isPresentationUnderWayAtom)) return;
  showStartRefused(`The service didn't answer. ${START_AGAIN_TEXT}`);
  await streaming.stopStreaming().catch((error) => {
    console.warn("[StreamFooter] The start that took too long left a trace:", error);
  });
}

/** One start at a time: a second click does nothing, and a late step of a start that was given up neither. */
export async function startPresenting(): Promise<void> {
  if (sharedStore.get(isStartPendingAtom)) return;
  let isStale = false;
  sharedStore.set(isStartPendingAtom, true);
  const limit = setTimeout(() => {
    isStale = true;
    sharedStore.set(isStartPendingAtom, false);
    void callOffLateStart();
  }, PENDING_PHASE_TIMEOUT_MS);
  try {
    await startUnlessStale(() => isStale);
  } finally {
    clearTimeout(limit);
    if (!isStale) sharedStore.set(isStartPendingAtom, false);
  }
}
