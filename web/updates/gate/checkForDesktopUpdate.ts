import { compareSemver } from "../../../src/shared/compareSemver";
import type { DesktopApi } from "../../../src/shared/desktopApi";
import { withTimeout } from "../../../src/shared/withTimeout";
import { errorMessage } from "../../lib/errorMessage";

const STEP_TIMEOUT_MS = 15_000;
const MANIFEST_NAMES = { mac: "latest-mac.yml", win: "latest.yml" };
/** With these, only the app's own updater can tell whether the version is meant for this computer. */
const MANIFEST_CONDITION = /^(stagingPercentage|minimumSystemVersion):/m;
const MANIFEST_VERSION = /^version:[ \t]*['"]?(\d[^\s'"]*)['"]?[ \t]*$/m;

/** The gate exists for outdated apps, whose bridge may lack any member. */
export type GateBridge = Partial<DesktopApi>;

export type FeedPlatform = keyof typeof MANIFEST_NAMES;

export type UpdateCheckResult =
  | { kind: "up-to-date"; current: string; latest: string | null }
  | {
      kind: "newer";
      current: string;
      latest: string;
      source: "updater" | "feed";
      canAutoUpdate: boolean;
      /** Why the app's own updater gave no result. */
      updaterError?: string;
    }
  | { kind: "unknown"; current: string | null; reason: string };

export function feedPlatform(): FeedPlatform {
  return /windows/i.test(navigator.userAgent) ? "win" : "mac";
}

export async function getDesktopAppVersion(bridge: GateBridge): Promise<string | null> {
  if (bridge.appVersion) return bridge.appVersion;
  const info = await bridge.getVersionInfo?.().catch(() => undefined);
  return info?.current || null;
}

export async function fetchFeedManifestVersion(origin: string, platform: FeedPlatform): Promise<string> {
  const response = await fetch(`${origin}/platforms/latest/${platform}/${MANIFEST_NAMES[platform]}`, {
    cache: "no-store",
    signal: AbortSignal.timeout(STEP_TIMEOUT_MS),
  });
  if (!response.ok) throw new Error(`feed manifest HTTP ${response.status}`);
  const manifest = await response.text();
  if (MANIFEST_CONDITION.test(manifest)) throw new Error("the version is not for every computer");
  const version = MANIFEST_VERSION.exec(manifest)?.[1];
  if (!version) throw new Error("feed manifest has no version");
  return version;
}

/** The newest version that the user has already decided about: theirs, or the one that they have gone back from. */
async function newestKnownVersion(bridge: GateBridge, current: string): Promise<string> {
  const left = (await bridge.getVersionInfo?.().catch(() => undefined))?.rolledBackFrom;
  return left && compareSemver(left, current) > 0 ? left : current;
}

/** Whether the newest version is newer than the given one, and who said so. */
export function classifyUpdateCheck(
  current: string,
  latest: string,
  source: "updater" | "feed",
  canAutoUpdate: boolean,
  updaterError?: string,
): UpdateCheckResult {
  if (compareSemver(latest, current) <= 0) return { kind: "up-to-date", current, latest };
  return { kind: "newer", current, latest, source, canAutoUpdate, updaterError };
}

/** Asks the app's updater, and the feed's manifest when that fails. Never rejects. */
export async function checkForDesktopUpdate(
  bridge: GateBridge,
  origin: string,
  platform: FeedPlatform,
): Promise<UpdateCheckResult> {
  const current = await getDesktopAppVersion(bridge);
  if (!current) return { kind: "unknown", current: null, reason: "no current version" };

  const known = await newestKnownVersion(bridge, current);
  let updaterError = "this build has no update check";
  if (bridge.checkForUpdates) {
    try {
      const info = await withTimeout(bridge.checkForUpdates(), STEP_TIMEOUT_MS, "update check");
      if (!info?.version) return { kind: "up-to-date", current, latest: null };
      const canAutoUpdate = Boolean(bridge.downloadUpdate && bridge.installUpdate);
      return { ...classifyUpdateCheck(known, info.version, "updater", canAutoUpdate), current };
    } catch (error) {
      updaterError = errorMessage(error);
    }
  }

  try {
    const latest = await fetchFeedManifestVersion(origin, platform);
    return { ...classifyUpdateCheck(known, latest, "feed", false, updaterError), current };
  } catch (error) {
    return { kind: "unknown", current, reason: `${updaterError}; ${errorMessage(error)}` };
  }
}
