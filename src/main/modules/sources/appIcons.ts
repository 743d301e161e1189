import { errorText } from "../core/errorText";
import { createLogger } from "../core/logging";
import type { NativeEngine } from "../native/nativeEngine";
import { type AppNames, getTopLevelAppPath } from "./appNames";
import { type BundleIconDeps, getIconFromAppBundle, type IconImage } from "./bundleIcon";
import type { WindowApps } from "./windowApps";

const log = createLogger("SystemHandlers");

const MAC_ICON_SIZE = 128;
const WINDOWS_ICON_SIZE = 256;
const OWN_ICON_SIZE = { width: 64, height: 64, quality: "best" } as const;

type IconBranch =
  | "mac-pid-bundle"
  | "mac-icns-bundle"
  | "mac-path-inference"
  | "mac-native-addon"
  | "win-shell32-jumbo"
  | "win-shell-getfileicon"
  | "desktop-capturer-fallback"
  | "none";

type FailureStage =
  "unknown" | "name-resolution" | "icns-read" | "path-not-found" | "native-addon-empty" | "getfileicon";

/** How an icon was found, or why it was not. */
export interface IconDebug {
  branch: IconBranch;
  hasIcon: boolean;
  durationMs: number;
  appName: string;
  sourceType: "screen" | "window";
  os: string;
  /** The last step that failed; only when there is no icon. */
  failureStage?: FailureStage;
}

export interface IconSource {
  id: string;
  name: string;
  appIcon?: IconImage | null;
}

export interface AppIconDeps extends BundleIconDeps {
  platform: NodeJS.Platform;
  getEngine(): NativeEngine | null;
  /** The platform's own icon of a file. On macOS it can end the process. */
  getFileIcon(path: string): Promise<IconImage>;
  windowApps: WindowApps;
  appNames: AppNames;
}

type Found = [branch: IconBranch, icon: string] | null;
interface Trail {
  stage: FailureStage;
}

const dataUrlOf = (image: IconImage | null | undefined): string | null =>
  image && !image.isEmpty() ? image.toDataURL() : null;

/** Looks for the icon of the application behind a source, the best way first. */
export class AppIcons {
  /** By bundle: each conversion starts a program, and a browser has many windows. */
  private readonly converted = new Map<string, string>();

  constructor(private readonly deps: AppIconDeps) {}

  async getAppIconForSource(
    source: IconSource,
    resolvedAppName: string | null,
  ): Promise<{ dataUrl: string | null; debug: IconDebug }> {
    const startedAt = Date.now();
    const trail: Trail = { stage: "unknown" };
    let found: Found = null;
    try {
      found = await this.search(source, resolvedAppName, trail);
    } catch (error) {
      log.warn("getAppIconForSource error:", errorText(error));
    }
    const [branch, dataUrl] = found ?? (["none", null] as const);
    const debug = finalizeIconDebug(startedAt, {
      branch,
      hasIcon: Boolean(dataUrl),
      appName: resolvedAppName ?? "unknown",
      sourceType: source.id.startsWith("screen:") ? "screen" : "window",
      os: this.deps.platform,
      failureStage: trail.stage,
    });
    return { dataUrl, debug };
  }

  private async search(source: IconSource, appName: string | null, trail: Trail): Promise<Found> {
    if (source.id.startsWith("screen:")) return ownIcon(dataUrlOf(source.appIcon));
    const { platform } = this.deps;
    const found =
      platform === "darwin"
        ? await this.searchOnMac(source, appName, trail)
        : platform === "win32"
          ? await this.searchOnWindows(source, trail)
          : null;
    if (found) return found;
    const hasOwn = source.appIcon && !source.appIcon.isEmpty();
    return ownIcon(hasOwn ? dataUrlOf(source.appIcon?.resize(OWN_ICON_SIZE)) : null);
  }

  private async searchOnMac(source: IconSource, appName: string | null, trail: Trail): Promise<Found> {
    const { appNames, windowApps } = this.deps;
    const owner = windowApps.find(source.id)?.bundlePath;
    if (owner) {
      const icon = await this.iconOfBundle(owner);
      if (icon) return ["mac-pid-bundle", icon];
      trail.stage = "icns-read";
    }
    if (appName) {
      const icon = await this.getAppIconByName(appName);
      if (icon) return ["mac-icns-bundle", icon];
      trail.stage = "icns-read";
    } else if (trail.stage === "unknown") {
      trail.stage = "name-resolution";
    }
    const inferred = await appNames.getAppPathFromSourceName(source.name);
    if (!inferred) {
      trail.stage = "path-not-found";
      return null;
    }
    const bundle = getTopLevelAppPath(inferred);
    const fromFile = await this.convertIcon(bundle);
    if (fromFile) return ["mac-path-inference", fromFile];
    const fromEngine = this.getNativeAppIcon(bundle);
    if (fromEngine) return ["mac-native-addon", fromEngine];
    trail.stage = "native-addon-empty";
    return null;
  }

  private async searchOnWindows(source: IconSource, trail: Trail): Promise<Found> {
    const exePath = this.getWindowExePath(source.id);
    if (!exePath) {
      trail.stage = "name-resolution";
      return null;
    }
    const large = this.extractWindowsHighResIcon(exePath);
    if (large) return ["win-shell32-jumbo", large];
    const small = dataUrlOf(await this.deps.getFileIcon(exePath).catch(() => null));
    if (small) return ["win-shell-getfileicon", small];
    trail.stage = "getfileicon";
    return null;
  }

  private getWindowExePath(sourceId: string): string | undefined {
    const { windowApps } = this.deps;
    windowApps.refreshWindowIdToAppCache();
    return windowApps.find(sourceId)?.exePath;
  }

  private async getAppIconByName(appName: string): Promise<string | null> {
    const path = await this.deps.appNames.pathOfName(appName);
    return path ? this.iconOfBundle(path) : null;
  }

  private async iconOfBundle(path: string): Promise<string | null> {
    const bundle = getTopLevelAppPath(path);
    return (await this.convertIcon(bundle)) ?? this.getNativeAppIcon(bundle);
  }

  private async convertIcon(bundle: string): Promise<string | null> {
    const icon = this.converted.get(bundle) ?? (await getIconFromAppBundle(bundle, this.deps));
    if (icon) this.converted.set(bundle, icon);
    return icon;
  }

  private getNativeAppIcon(bundle: string): string | null {
    try {
      return this.deps.getEngine()?.getAppIconPng?.(bundle, MAC_ICON_SIZE) || null;
    } catch {
      return null;
    }
  }

  private extractWindowsHighResIcon(exePath: string): string | null {
    try {
      return this.deps.getEngine()?.getAppIconPng?.(exePath, WINDOWS_ICON_SIZE) || null;
    } catch (error) {
      log.warn("getAppIconPng native call (win) failed:", errorText(error));
      return null;
    }
  }
}

/** A success carries no stage that failed on the way. */
function finalizeIconDebug(
  startedAt: number,
  { failureStage, ...lookup }: Omit<Required<IconDebug>, "durationMs">,
): IconDebug {
  const debug: IconDebug = {
    ...lookup,
    durationMs: Math.max(0, Date.now() - startedAt),
    ...(lookup.branch === "none" && { failureStage }),
  };
  log.info("[icon]", debug);
  return debug;
}

const ownIcon = (icon: string | null): Found => (icon ? ["desktop-capturer-fallback", icon] : null);
