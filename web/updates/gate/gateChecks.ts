import { MixpanelEvent } from "../../analytics/events";
import { delay } from "../../lib/delay";
import { bootLoader } from "../../platform/bootLoader";
import { getDesktopBridge } from "../../platform/getDesktopBridge";
import { type BusyReason, desktopBusyReasonAtom } from "../../stores/loss";
import { atom, sharedStore } from "../../stores/sharedStore";
import { isRestartAwaitedAtom } from "../../streaming/store/recentPresenter";
import { checkForDesktopUpdate, feedPlatform, type UpdateCheckResult } from "./checkForDesktopUpdate";
import { fetchGatedUpdate, reportUpdateGateOutcome } from "./gatedUpdate";
import {
  getUpdateGateState,
  hasNewerDesktopVersion,
  setUpdateGateState,
  trackUpdateGateEvent,
  type UpdateGateMode,
} from "./updateGateState";

const CHECK_INTERVAL_MS = 600_000;
const LAUNCH_OVERLAY_MAX_MS = 3_000;
/** Most checks end sooner, and the overlay would only flash. */
const LAUNCH_OVERLAY_DELAY_MS = 300;
const PRESENT_WAIT_MAX_MS = 3_000;
/** The desktop process's notices about a check can arrive after its reply. */
const TRAILING_NOTICES_MS = 1_000;

type Trigger = "launch" | "interval" | "present";

let runningCheck: Promise<UpdateCheckResult> | null = null;
let checksInFlight = 0;
let isScheduled = false;

/** What the gate and the offer of an update wait for. After an outage, viewers wait for their presenter. */
export const updateDeferralAtom = atom(
  (get) => get(desktopBusyReasonAtom) ?? (get(isRestartAwaitedAtom) ? "presenting" : null),
);

export const isDesktopBusy = (): boolean => sharedStore.get(updateDeferralAtom) !== null;

/** While true, update notices belong to the gate's own check and must not open a dialog. */
export const isGateCheckInFlight = (): boolean => checksInFlight > 0;

type UpdateGateDecision =
  | { action: "none" }
  | { action: "let-in"; reason: string }
  | { action: "defer" }
  | { action: "block"; mode: UpdateGateMode };

const modeOf = (canAutoUpdate: boolean): UpdateGateMode => (canAutoUpdate ? "update" : "download");

/** Lets in who is up to date or can't reach the feed, defers for who is busy, and blocks everybody else. */
export function decideUpdateGateAction(
  result: UpdateCheckResult,
  busy: BusyReason | null,
): UpdateGateDecision {
  if (result.kind === "up-to-date") return { action: "none" };
  if (result.kind === "unknown") return { action: "let-in", reason: result.reason };
  return busy ? { action: "defer" } : { action: "block", mode: modeOf(result.canAutoUpdate) };
}

export function applyUpdateGateDecision(result: UpdateCheckResult, trigger: Trigger): void {
  const busy = sharedStore.get(updateDeferralAtom);
  const decision = decideUpdateGateAction(result, busy);
  const common = { currentVersion: result.current, trigger };
  if (decision.action === "let-in") {
    const { reason } = decision;
    console.warn("[UpdateGate] could not reach the update feed, letting the user in:", reason);
    trackUpdateGateEvent(MixpanelEvent.DesktopUpdateGateCheckFailed, { ...common, reason });
    return;
  }
  if (result.kind !== "newer") {
    setUpdateGateState({ current: result.current, latest: null, enforced: false });
    return;
  }

  const { current, latest, source, updaterError } = result;
  const mode = modeOf(result.canAutoUpdate);
  if (decision.action === "defer") {
    setUpdateGateState({ current, latest, mode });
    const properties = { ...common, latestVersion: latest, busy };
    trackUpdateGateEvent(MixpanelEvent.DesktopUpdateGateDeferred, properties, `deferred:${latest}`);
    return;
  }
  setUpdateGateState({ current, latest, mode, enforced: true });
  const properties = { ...common, latestVersion: latest, mode, source, updaterError };
  trackUpdateGateEvent(MixpanelEvent.DesktopUpdateGateShown, properties, `shown:${latest}`);
  if (mode === "update") {
    fetchGatedUpdate().catch((error: unknown) => console.warn("[UpdateGate] early download failed:", error));
  } else {
    trackUpdateGateEvent(MixpanelEvent.DesktopUpdateGateDownloadLinkShown, properties, `link:${latest}`);
  }
}

/** Triggers that arrive during a check share its result. */
export function runUpdateGateCheck(trigger: Trigger): Promise<UpdateCheckResult> {
  if (runningCheck) return runningCheck;
  const bridge = getDesktopBridge();
  if (!bridge) return Promise.resolve({ kind: "unknown", current: null, reason: "not Desktop" });
  checksInFlight += 1;
  runningCheck = checkForDesktopUpdate(bridge, window.location.origin, feedPlatform())
    .then((result) => {
      if (getUpdateGateState().phase === "idle") applyUpdateGateDecision(result, trigger);
      return result;
    })
    .finally(() => {
      runningCheck = null;
      setTimeout(() => {
        checksInFlight -= 1;
      }, TRAILING_NOTICES_MS);
    });
  return runningCheck;
}

/**
 * Whether a presentation may start. On false the block is showing, so the caller gives up silently.
 * Ask before the streaming store is told of the start: a starting page is busy, and a busy page is never blocked.
 * A switch of source while live does not ask.
 */
export async function confirmReadyToPresent(): Promise<boolean> {
  if (!getDesktopBridge()) return true;
  const state = getUpdateGateState();
  if (state.phase !== "idle") return false;
  if (state.enforced) return isDesktopBusy();

  if (hasNewerDesktopVersion(state)) {
    const { current, latest, mode } = state;
    applyUpdateGateDecision(
      { kind: "newer", current, latest, source: "updater", canAutoUpdate: mode === "update" },
      "present",
    );
    if (getUpdateGateState().enforced) return false;
  }
  await Promise.race([runUpdateGateCheck("present"), delay(PRESENT_WAIT_MAX_MS)]);
  return !getUpdateGateState().enforced;
}

/** Checks now, every ten minutes and whenever the network comes back. Returns the stop function. */
export function startUpdateGateChecks(): () => void {
  const bridge = getDesktopBridge();
  if (isScheduled || !bridge) return () => {};
  isScheduled = true;
  void reportUpdateGateOutcome(bridge);

  const endLaunchCheck = () => setUpdateGateState({ launchCheckPending: false });
  const launchCheck = runUpdateGateCheck("launch");
  if (!bootLoader.isGone) {
    setUpdateGateState({ launchCheckPending: true });
    void Promise.race([launchCheck, delay(LAUNCH_OVERLAY_MAX_MS)]).finally(endLaunchCheck);
    bootLoader.hold();
    void Promise.race([launchCheck, delay(LAUNCH_OVERLAY_DELAY_MS)]).finally(bootLoader.release);
  }

  const check = () => void runUpdateGateCheck("interval");
  const interval = setInterval(check, CHECK_INTERVAL_MS);
  window.addEventListener("online", check);
  return () => {
    isScheduled = false;
    endLaunchCheck();
    clearInterval(interval);
    window.removeEventListener("online", check);
  };
}
