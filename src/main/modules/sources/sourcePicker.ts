import { setTimeout as sleep } from "node:timers/promises";
import type { SourcePickerEntry } from "../../../shared/desktopApi";
import { createLogger } from "../core/logging";
import type { AppIcons, IconSource } from "./appIcons";
import type { AppNames } from "./appNames";
import { isBlockedApp } from "./blockedApps";
import type { IconImage } from "./bundleIcon";
import { extractWindowNumber, type WindowApps } from "./windowApps";

const log = createLogger("SystemHandlers");

const RETRY_DELAY_MS = 1_000;

export interface CaptureSource extends IconSource {
  thumbnail: IconImage | null;
  display_id: string;
}

interface SourcePickerDeps {
  platform: NodeJS.Platform;
  listSources(): Promise<CaptureSource[]>;
  windowApps: WindowApps;
  appNames: AppNames;
  appIcons: AppIcons;
}

const isScreen = ({ id }: CaptureSource): boolean => id.startsWith("screen:");
const hasPicture = ({ thumbnail }: CaptureSource): boolean => Boolean(thumbnail && !thumbnail.isEmpty());

/** The screens and windows that may be presented, with what people know them by. */
export class SourcePicker {
  constructor(private readonly deps: SourcePickerDeps) {}

  /** Never fails: a second failure returns an empty list. */
  async handleGetSourcesWithThumbnails(): Promise<SourcePickerEntry[]> {
    log.info("Getting sources with thumbnails...");
    try {
      return await this.list({ isRetry: false });
    } catch (error) {
      log.error("Error getting sources with thumbnails:", error);
    }
    await sleep(RETRY_DELAY_MS);
    log.info("Retrying to get sources with thumbnails...");
    try {
      return await this.list({ isRetry: true });
    } catch (error) {
      log.error("Retry failed for getting sources:", error);
      return [];
    }
  }

  /** A picture that cannot be read fails the first time, and is left out when it happens again. */
  private async list({ isRetry }: { isRetry: boolean }): Promise<SourcePickerEntry[]> {
    const sources = (await this.deps.listSources()).filter((source) => {
      try {
        return isScreen(source) || (hasPicture(source) && !isBlockedApp(source.name));
      } catch (error) {
        if (!isRetry) throw error;
        log.warn(`Skipping source ${source.name} due to thumbnail error:`, error);
        return false;
      }
    });
    const entries: SourcePickerEntry[] = [];
    for (const source of sources) {
      try {
        const entry = await this.describe(source);
        const isUsable = entry?.thumbnail || (isScreen(source) && !isRetry);
        if (entry && isUsable) entries.push(entry);
      } catch (error) {
        log.warn(`Skipping source ${source.name} ${isRetry ? "on retry" : "due to error"}:`, error);
      }
    }
    log.info(`Found ${entries.length} valid sources${isRetry ? " on retry" : ""}`);
    return entries;
  }

  /** Null for a window that must not be shown, or whose image cannot be read. */
  private async describe(source: CaptureSource): Promise<SourcePickerEntry | null> {
    const appName = isScreen(source) ? null : await this.getAppNameForWindow(source.id, source.name);
    if (!isScreen(source) && isBlockedApp(appName ?? source.name)) return null;
    const { dataUrl, debug } = await this.deps.appIcons.getAppIconForSource(source, appName);
    let thumbnail: string | null;
    try {
      thumbnail = hasPicture(source) ? (source.thumbnail?.toDataURL() ?? null) : null;
    } catch (error) {
      log.warn(`Failed to convert thumbnail for ${source.name}:`, error);
      return null;
    }
    return {
      id: source.id,
      name: source.name,
      appName,
      thumbnail,
      display_id: source.display_id,
      appIcon: dataUrl,
      iconDebug: debug,
      _resolvedAppName: appName,
    };
  }

  private async getAppNameForWindow(sourceId: string, title: string): Promise<string | null> {
    const { platform, windowApps, appNames } = this.deps;
    if (extractWindowNumber(sourceId)) {
      windowApps.refreshWindowIdToAppCache();
      const owner = windowApps.find(sourceId);
      if (owner) return owner.name;
    }
    return platform === "darwin" && title ? appNames.nameInTitle(title) : null;
  }
}
