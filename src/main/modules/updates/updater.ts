import type { EventEmitter } from "node:events";
import { type AppUpdater, CancellationToken, type UpdateCheckResult } from "electron-updater";
import { bridgeEvents } from "../../../shared/bridgeRoutes";
import {
  isCancellation,
  STALL_ERROR_MESSAGE,
  type UpdateDownloadProgress,
  type UpdateInfo,
} from "../../../shared/desktopUpdates";
import { errorText } from "../core/errorText";
import { createLogger } from "../core/logging";
import type { sendToMainWindow } from "../core/sendToMainWindow";
import { createDownloadWatchdog, type DownloadStall } from "./downloadWatchdog";
import type { UpdateFailureEntry, UpdateFailureLogger } from "./updateFailureLogger";
import { feedUrl, NO_UPDATE_FEED_MESSAGE, type UpdateFeed } from "./updateFeed";
import type { UpdateRecords } from "./updateRecords";
import { type AppFolders, clearUpdaterCache } from "./updaterCache";
import { compareVersions } from "./versionTracker";

const log = createLogger("AutoUpdater");

/** These let the reply and the page's last message get out before the app quits. */
const INSTALL_DELAY_MS = 1_000;
const DOWNGRADE_DELAY_MS = 2_000;

const LATEST = "latest";
/** The page chooses the version, and it becomes part of the feed's URL. */
const VERSION_PATTERN = /^\d+(\.\d+)*(-[0-9A-Za-z]+([.-][0-9A-Za-z]+)*)?$/;
const VERIFICATION_CODES = ["ERR_CHECKSUM_MISMATCH", "ERR_UPDATER_INVALID_SIGNATURE"];

export interface UpdaterDeps {
  client: AppUpdater;
  /** Electron's own, which the client drives on macOS: it unpacks, checks and installs. */
  systemUpdater: EventEmitter;
  /** Null in a build without a feed. */
  feed: UpdateFeed | null;
  platform: NodeJS.Platform;
  runningVersion: string;
  folders: AppFolders;
  records: UpdateRecords;
  failures: UpdateFailureLogger;
  send: typeof sendToMainWindow;
  hasWindow(): boolean;
  /** Returns false when no backup could be made. */
  backUpRunningVersion(): Promise<boolean>;
  /** The newest version that the user has gone back from. */
  rolledBackFrom(): string | null;
}

interface DownloadReply {
  success: boolean;
  message: string;
}

interface Check {
  /** "latest" or a version. */
  release: string;
  result: Promise<UpdateCheckResult | null>;
  /** Its connection was closed by a cancel, so its failure is not the feed's. */
  isAborted?: boolean;
}

/** A download that the page asked for, from its check to its last byte. */
interface Request {
  kind: "update" | "rollback";
  version: string;
  token: CancellationToken;
  done: Promise<void>;
  fail(error: Error): void;
}

/** The client's one running download, whoever started it. */
interface Transfer {
  info: UpdateInfo;
  token: CancellationToken;
  done: Promise<unknown>;
}

/**
 * Drives the update client, and tells the page and the failure log what it does.
 *
 * The client has one feed, one check and one download. It lets a second caller join what is running, whatever
 * version that is for, and a download obeys only the token that started it. So all checks go through `check`
 * and all downloads through `startTransfer`, and the client never downloads by itself.
 */
export class Updater {
  private readonly client: AppUpdater;
  private readonly watchdog = createDownloadWatchdog({ onStall: (stall) => this.onStall(stall) });
  private runningCheck: Check | null = null;
  private request: Request | null = null;
  private transfer: Transfer | null = null;
  private lastProgress: UpdateDownloadProgress | null = null;
  /** From the decision to install until the app quits; a new download would replace the installer. */
  private isInstalling = false;
  private failInstall = (_error: Error) => {};
  /** The client's, which wait for the system to unpack the update that is to be installed. */
  private unpackListeners: ReturnType<EventEmitter["listeners"]> = [];
  private backup: Promise<void> | null = null;

  constructor(private readonly deps: UpdaterDeps) {
    const { client, feed } = deps;
    this.client = client;
    client.autoDownload = false;
    client.autoInstallOnAppQuit = true;
    client.logger = console;
    if (feed) this.setFeed(LATEST);
    client.on("update-available", (info) => this.onAvailable({ ...info }));
    client.on("update-not-available", (info) => {
      log.info("The running version is the latest");
      deps.send(bridgeEvents.updateNotAvailable, { ...info });
    });
    client.on("download-progress", (progress) => this.onProgress(progress));
    client.on("update-downloaded", (info) => this.onDownloaded({ ...info }));
    client.on("error", (error) => this.onError(error));
    // The client's event can also be a failed check.
    deps.systemUpdater.on("error", (error) => this.onRefused(error));
  }

  /** Null also for a version that is not meant for this computer, or not yet. */
  async checkForUpdates(): Promise<UpdateInfo | null> {
    const result = await this.check(LATEST);
    return result?.isUpdateAvailable ? { ...result.updateInfo } : null;
  }

  /** Leaves the moment of installing to the user, unless the version is older than the running one. */
  async downloadUpdate(version: string): Promise<DownloadReply> {
    try {
      if (!version) throw new Error("Version parameter is required");
      const download = this.runRequest("update", version);
      // On macOS it takes as long as a fast download.
      if (compareVersions(version, this.deps.runningVersion) > 0) void this.backUp();
      await download;
    } catch (error) {
      log.error("Download failed:", error);
      this.deps.failures.logDownloadError(error, this.lastProgress);
      return { success: false, message: errorText(error) || "Download failed" };
    }
    log.info("Download completed successfully");
    const autoInstall = compareVersions(version, this.deps.runningVersion) < 0;
    const message = autoInstall
      ? "Rollback download complete, restarting application..."
      : `Version ${version} downloaded and ready to install`;
    this.deps.send(bridgeEvents.updateDownloaded, { version, autoInstall, message });
    if (autoInstall) this.installOlderVersion();
    return { success: true, message: `Successfully downloaded version ${version}` };
  }

  /** Rolls back: downloads the version and restarts into it. */
  async downloadSpecificVersion(version: string): Promise<DownloadReply> {
    const report = (stage: string, progress: number, message: string) =>
      this.deps.send(bridgeEvents.rollbackProgress, { stage, progress, message });
    try {
      if (!version) throw new Error("Version parameter is required for rollback");
      log.info(`Starting download for version ${version}`);
      report("preparing", 0, "Preparing to download...");
      await this.runRequest("rollback", version);
    } catch (error) {
      log.error("Failed to download specific version:", error);
      return { success: false, message: errorText(error) || "Failed to download version" };
    }
    report("installing", 100, "Download complete, preparing to install...");
    this.installOlderVersion();
    return { success: true, message: `Successfully downloaded version ${version}` };
  }

  cancelDownload(): void {
    this.watchdog.stop();
    this.request?.token.cancel();
    if (this.request || this.transfer) void this.abortTransfer();
  }

  async clearCache(): Promise<void> {
    this.request?.token.cancel();
    if (this.transfer) await this.abortTransfer();
    clearUpdaterCache(this.deps.folders, this.deps.platform);
    this.forgetDownload();
  }

  async installUpdate(): Promise<void> {
    if (this.isInstalling) return;
    await this.install(false, async () => {
      if (!this.deps.records.pendingUpdateVersion) {
        throw new Error("No update is ready to install. Please download an update first.");
      }
      await this.backUp();
      await delay(INSTALL_DELAY_MS);
    });
  }

  /** One is enough, as the running version stays the same; after a failure the next call tries again. */
  private backUp(): Promise<void> {
    this.backup ??= this.deps
      .backUpRunningVersion()
      .catch((error) => log.error("Backup error:", error))
      .then((isMade) => {
        if (!isMade) this.backup = null;
      });
    return this.backup;
  }

  private installOlderVersion(): void {
    this.install(this.deps.platform === "win32", () => delay(DOWNGRADE_DELAY_MS)).catch(() => {});
  }

  /**
   * Resolves when the app is about to quit. macOS unpacks and checks the update first, from the end of the download
   * on: ending the app before would lose it, and it can refuse the update at any moment.
   */
  private async install(isSilent: boolean, prepare: () => Promise<void>): Promise<void> {
    this.isInstalling = true;
    const version = this.deps.records.pendingUpdateVersion;
    const refused = new Promise<never>((_resolve, reject) => {
      this.failInstall = reject;
    });
    try {
      await Promise.race([prepare(), refused]);
      await Promise.race([this.quitAndInstall(isSilent), refused]);
    } catch (error) {
      this.isInstalling = false;
      this.forgetInstall();
      log.error("Error during update installation:", error);
      this.deps.failures.logInstallError(error, { version: version ?? "unknown" });
      throw error;
    }
  }

  private quitAndInstall(isSilent: boolean): Promise<void> {
    const { client, deps } = this;
    const unpackListeners = () => deps.systemUpdater.listeners("update-downloaded");
    return new Promise((resolve) => {
      deps.systemUpdater.once("before-quit-for-update", resolve);
      const former = unpackListeners();
      client.quitAndInstall(isSilent, true);
      this.unpackListeners = unpackListeners().filter((listener) => !former.includes(listener));
    });
  }

  /** The client would quit the app for the next update that is unpacked, also for one that nobody asked for. */
  private forgetInstall(): void {
    for (const listener of this.unpackListeners.splice(0)) {
      this.deps.systemUpdater.removeListener("update-downloaded", listener as () => void);
    }
  }

  private urlOf(release: string): string {
    const { feed, platform } = this.deps;
    // Without a feed the client would fall back on the one that is packaged with the app.
    if (!feed) throw new Error(NO_UPDATE_FEED_MESSAGE);
    return feedUrl(feed, release, platform);
  }

  private setFeed(release: string): void {
    this.client.setFeedURL({ provider: "generic", url: this.urlOf(release) });
    this.client.allowDowngrade = release !== LATEST;
  }

  /** A version's feed is set only for its check: the download keeps the URL that the check found. */
  private async check(release: string): Promise<UpdateCheckResult | null> {
    while (this.runningCheck && (this.runningCheck.release !== release || this.runningCheck.isAborted)) {
      await this.runningCheck.result.catch(() => {});
    }
    if (this.runningCheck) return this.runningCheck.result;
    this.setFeed(release);
    const result = this.client.checkForUpdates().finally(() => {
      this.runningCheck = null;
      this.setFeed(LATEST);
    });
    this.runningCheck = { release, result };
    return result;
  }

  /** The same request twice shares one download; another one takes the place of the running one. */
  private async runRequest(kind: Request["kind"], version: string): Promise<void> {
    if (!this.deps.feed) throw new Error(NO_UPDATE_FEED_MESSAGE);
    if (!VERSION_PATTERN.test(version)) throw notFound(version);
    if (this.isInstalling) throw new Error("An update is being installed");
    const former = this.request;
    if (former?.kind === kind && former.version === version && !former.token.cancelled) return former.done;
    former?.token.cancel();

    // A rollback installs itself; if it fails, nothing must be installed behind the user's back.
    this.client.autoInstallOnAppQuit = kind === "update";
    this.lastProgress = null;
    this.watchdog.start();
    const token = new CancellationToken();
    let fail = (_error: Error) => {};
    const done = token
      .createPromise<void>((resolve, reject) => {
        fail = reject;
        this.fetchVersion(version, token).then(resolve, reject);
      })
      .finally(() => {
        if (this.request?.token !== token) return;
        this.request = null;
        this.watchdog.stop();
      });
    this.request = { kind, version, token, done, fail };
    return done;
  }

  private async fetchVersion(version: string, token: CancellationToken): Promise<void> {
    if (this.transfer && (this.transfer.info.version !== version || this.transfer.token.cancelled)) {
      await this.abortTransfer();
    }
    if (token.cancelled) return;
    const result = await this.check(version).catch((error: NodeJS.ErrnoException) => {
      throw error.code === "ERR_UPDATER_CHANNEL_FILE_NOT_FOUND" ? notFound(version) : error;
    });
    if (token.cancelled) return;
    // After "not available" the client would download whatever an earlier check found.
    if (!result?.isUpdateAvailable || result.updateInfo.version !== version) throw notFound(version);
    // The failure of a check that this one waited for has stopped the watchdog.
    this.watchdog.start();
    await (this.transfer ?? this.startTransfer({ ...result.updateInfo })).done;
  }

  /** Downloads what the latest check found, so nothing may be awaited between that check and this call. */
  private startTransfer(info: UpdateInfo): Transfer {
    // The client deletes the installer of another version, but would still try to run it at quit.
    if (this.deps.records.pendingUpdateVersion !== info.version) this.forgetDownload();
    this.lastProgress = null;
    const token = new CancellationToken();
    const done = this.client.downloadUpdate(token).finally(() => {
      this.transfer = null;
    });
    this.transfer = { info, token, done };
    return this.transfer;
  }

  /** A cancelled token only makes the client stop reading; its connection would stay open for good. */
  private async abortTransfer(): Promise<void> {
    this.transfer?.token.cancel();
    if (this.runningCheck) this.runningCheck.isAborted = true;
    await Promise.allSettled([this.transfer?.done, this.client.netSession.closeAllConnections()]);
  }

  private forgetDownload(): void {
    this.deps.records.clearPendingUpdate();
    // The client has no public way to forget. It makes a new helper for its next download; on macOS the flag
    // would make it install at once what the system has unpacked before, whatever version that is.
    Object.assign(this.client, { downloadedUpdateHelper: null, squirrelDownloadedUpdate: false });
  }

  private onAvailable(info: UpdateInfo & { version: string }): void {
    const { records, failures, send } = this.deps;
    log.info("Update available:", info.version);
    // The check of a rollback reports the older version as available.
    const isOffer = this.request ? this.request.kind === "update" : this.runningCheck?.release === LATEST;
    if (!isOffer || this.isInstalling || !this.deps.hasWindow()) return;
    const left = this.deps.rolledBackFrom();
    const isLeft = left !== null && compareVersions(info.version, left) <= 0;
    if (isLeft || !records.getUpdatePreferences().automaticBackground) {
      send(bridgeEvents.showUpdateNotification, info);
    } else if (records.ownPendingVersion === info.version) {
      // A second download of the same file would have macOS unpack it once more.
      this.announceDownload(info);
    } else if (!this.request && !this.transfer) {
      this.startTransfer(info).done.catch((error: unknown) => {
        if (isCancellation(errorText(error))) return;
        log.error("Background download error:", error);
        send(bridgeEvents.updateErrorLogged, failures.logDownloadError(error, this.lastProgress).id);
      });
    }
  }

  private onProgress(progress: UpdateDownloadProgress): void {
    const { bytesPerSecond, percent, transferred, total } = progress;
    this.lastProgress = { bytesPerSecond, percent, transferred, total };
    this.watchdog.tick(this.lastProgress);
    try {
      // First, so that the page knows whose download it is.
      if (this.request?.kind === "rollback") {
        this.deps.send(bridgeEvents.rollbackProgress, {
          stage: "downloading",
          progress: Math.round(percent ?? 0),
          message: describeRollbackProgress(this.request.version, progress),
        });
      }
      this.deps.send(bridgeEvents.updateDownloadProgress, this.lastProgress);
    } catch (error) {
      // The client calls this from inside its download stream.
      log.error("Error in download-progress handler:", error);
    }
  }

  private onDownloaded(info: UpdateInfo & { version: string }): void {
    this.watchdog.stop();
    this.deps.records.setPendingUpdate(info.version);
    this.announceDownload(info);
  }

  private announceDownload(info: UpdateInfo): void {
    const { records, send } = this.deps;
    if (records.getUpdatePreferences().automaticBackground) send(bridgeEvents.showUpdateNotification, info);
    send(bridgeEvents.updateDownloaded, info);
  }

  private onError(error: NodeJS.ErrnoException): void {
    if (this.runningCheck?.isAborted) return;
    if (!this.runningCheck) this.onRefused(error);
    this.watchdog.stop();
    log.error("Update error:", error.message);
    if (isCancellation(error.message)) return;
    const { id } = this.logFailure(error);
    this.deps.send(bridgeEvents.updateError, error.message);
    this.deps.send(bridgeEvents.updateErrorLogged, id);
  }

  /** macOS can refuse an update long after the client has announced it as downloaded. */
  private onRefused(error: Error): void {
    this.deps.records.clearPendingUpdate();
    this.failInstall(error);
  }

  private logFailure(error: NodeJS.ErrnoException): UpdateFailureEntry {
    const { failures, folders } = this.deps;
    const { message, code = "" } = error;
    if (message.includes("net::")) {
      return failures.logNetworkError(error, this.request ? this.urlOf(this.request.version) : undefined);
    }
    if (code === "EACCES" || code === "EPERM") return failures.logPermissionError(error, folders.temp);
    if (message.includes("verification") || VERIFICATION_CODES.includes(code)) {
      return failures.logVerificationError(error, this.transfer?.info);
    }
    return failures.logCheckError(error);
  }

  private onStall(stall: DownloadStall): void {
    const { failures, send } = this.deps;
    const { request } = this;
    const version = request?.version;
    log.warn(
      `Download stall detected: reason=${stall.reason} secondsSinceStart=${stall.secondsSinceStart.toFixed(1)}`,
    );
    // Its dialog shows the reply alone; the notices belong to the update's.
    const isRollback = request?.kind === "rollback";
    if (isRollback) request.fail(new Error("The download has stalled. Please try again."));
    this.cancelDownload();
    const { id } = failures.logStallError({ ...stall, version, url: version && this.urlOf(version) });
    if (isRollback) return;
    send(bridgeEvents.updateError, STALL_ERROR_MESSAGE);
    send(bridgeEvents.updateErrorLogged, id);
    send(bridgeEvents.updateStallDetected, { ...stall, version });
  }
}

const delay = (durationMs: number) => new Promise<void>((resolve) => setTimeout(resolve, durationMs));
const notFound = (version: string) => new Error(`Version ${version} not found on update server`);

export function describeRollbackProgress(version: string, progress: UpdateDownloadProgress): string {
  const { percent = 0, transferred = 0, total = 0, bytesPerSecond = 0 } = progress;
  const megabytes = (bytes: number) => (bytes / 2 ** 20).toFixed(1);
  const seconds = bytesPerSecond > 0 ? Math.round((total - transferred) / bytesPerSecond) : 0;
  const minutes = Math.ceil(seconds / 60);
  const time = minutes > 1 ? `${minutes} min remaining` : "Less than 1 min remaining";
  return (
    `Downloading version ${version}... ${Math.round(percent)}% (${megabytes(transferred)}/${megabytes(total)} MB)\n` +
    `Speed: ${megabytes(bytesPerSecond)} MB/s - ${time}`
  );
}
