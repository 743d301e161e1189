import { compareSemver } from "../../../src/shared/compareSemver";
import { MixpanelEvent } from "../../analytics/events";
import { errorMessage } from "../../lib/errorMessage";
import { browserStorage } from "../../platform/browserStorage";
import { DESKTOP_DOWNLOADS, desktopDownloadUrl } from "../../platform/desktopDownloads";
import { getDesktopBridge } from "../../platform/getDesktopBridge";
import { feedPlatform, type GateBridge, getDesktopAppVersion } from "./checkForDesktopUpdate";
import { getUpdateGateState, setUpdateGateState, trackUpdateGateEvent } from "./updateGateState";

/** Written before the install, so that the restarted page can tell whether the update took. */
const PENDING_KEY = "tessavon:updateGatePending";

interface PendingUpdate {
  from?: string;
  to?: string;
  /** When the install began. */
  at?: number;
}

let isFollowingProgress = false;

/** Subscribes once: the bridge offers no way to unsubscribe. */
export function subscribeGateDownloadProgress(bridge: GateBridge): void {
  if (isFollowingProgress) return;
  isFollowingProgress = true;
  bridge.onUpdateDownloadProgress?.(({ percent = 0 }) => {
    setUpdateGateState({ percent });
  });
}

export function writeUpdateGatePending(from: string, to: string): void {
  browserStorage.write(PENDING_KEY, JSON.stringify({ from, to, at: Date.now() } satisfies PendingUpdate));
}

function takeUpdateGatePending(): PendingUpdate | null {
  const stored = browserStorage.read(PENDING_KEY);
  if (stored === null) return null;
  browserStorage.write(PENDING_KEY, null);
  try {
    return JSON.parse(stored);
  } catch {
    return null;
  }
}

let download: { version: string; done: Promise<void> } | undefined;

/** Begins as soon as the update is demanded: the person who presses "Update" has a meeting waiting. */
export async function fetchGatedUpdate(): Promise<void> {
  const bridge: GateBridge | undefined = getDesktopBridge();
  const { latest } = getUpdateGateState();
  if (!bridge?.downloadUpdate || !latest) return;
  if (download?.version !== latest) {
    subscribeGateDownloadProgress(bridge);
    setUpdateGateState({ percent: 0 });
    const done = bridge.downloadUpdate(latest).then(({ success, message }) => {
      if (!success) throw new Error(message || "Download failed");
    });
    const started = { version: latest, done };
    download = started;
    // The next press, or the next check, begins anew.
    done.catch(() => {
      if (download === started) download = undefined;
    });
  }
  await download.done;
}

/** Downloads and installs the newest version. On success the app quits while the phase is "installing". */
export async function runGatedUpdate(): Promise<void> {
  const bridge: GateBridge | undefined = getDesktopBridge();
  const { current, latest, phase } = getUpdateGateState();
  if (!bridge?.downloadUpdate || !bridge.installUpdate || !latest) return;
  if (phase === "downloading" || phase === "installing") return;

  const versions = { currentVersion: current, latestVersion: latest };
  setUpdateGateState({ phase: "downloading", error: null });
  trackUpdateGateEvent(MixpanelEvent.DesktopUpdateGateUpdateStarted, versions);
  let stage = "download";
  try {
    await fetchGatedUpdate();
    stage = "install";
    setUpdateGateState({ phase: "installing", percent: 100 });
    if (current) writeUpdateGatePending(current, latest);
    await bridge.installUpdate();
  } catch (thrown) {
    const error = errorMessage(thrown);
    console.error(`[UpdateGate] ${stage} failed:`, error);
    setUpdateGateState({ phase: "failed", error });
    trackUpdateGateEvent(MixpanelEvent.DesktopUpdateGateUpdateFailed, { ...versions, stage, error });
  }
}

export async function retryGatedUpdate(): Promise<void> {
  const bridge: GateBridge | undefined = getDesktopBridge();
  // A cache that can't be cleared need not stop the download.
  await bridge?.clearUpdateCacheAndRetry?.().catch(() => {});
  download = undefined;
  await runGatedUpdate();
}

export function openInstallerDownload(): void {
  const installer = DESKTOP_DOWNLOADS.find(({ folder }) => folder === feedPlatform()) ?? DESKTOP_DOWNLOADS[0];
  if (!installer) return;
  const { current, latest, mode } = getUpdateGateState();
  trackUpdateGateEvent(MixpanelEvent.DesktopUpdateGateDownloadLinkOpened, {
    currentVersion: current,
    latestVersion: latest,
    reason: mode === "download" ? "no-updater" : "update-failed",
  });
  const url = desktopDownloadUrl(installer);
  const bridge: GateBridge | undefined = getDesktopBridge();
  if (bridge?.openExternal) bridge.openExternal(url);
  else window.open(url, "_blank", "noopener");
}

/** After a restart, tracks once whether the app came back in the version that it installed. */
export async function reportUpdateGateOutcome(bridge: GateBridge): Promise<void> {
  const pending = takeUpdateGatePending();
  if (typeof pending?.to !== "string") return;
  const installed = await getDesktopAppVersion(bridge);
  if (!installed) return;
  const versions = { previousVersion: pending.from, currentVersion: installed, latestVersion: pending.to };
  if (compareSemver(installed, pending.to) >= 0) {
    trackUpdateGateEvent(MixpanelEvent.DesktopUpdateGateUpdateSucceeded, versions);
  } else {
    trackUpdateGateEvent(MixpanelEvent.DesktopUpdateGateUpdateFailed, {
      ...versions,
      stage: "restart",
      error: "app restarted on the old version",
    });
  }
}
