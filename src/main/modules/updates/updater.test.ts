import { EventEmitter } from "node:events";
import { writeFileSync } from "node:fs";
import { basename, join } from "node:path";
import { BaseUpdater } from "electron-updater";
import type { AppAdapter } from "electron-updater/out/AppAdapter";
import type { DownloadUpdateOptions } from "electron-updater/out/AppUpdater";
import type { InstallOptions } from "electron-updater/out/BaseUpdater";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { bridgeEvents } from "../../../shared/bridgeRoutes";
import { temporaryFolder } from "./testing/temporaryFolder";
import { UpdateFailureLogger } from "./updateFailureLogger";
import { NO_UPDATE_FEED_MESSAGE } from "./updateFeed";
import { UpdateRecords } from "./updateRecords";
import { describeRollbackProgress, Updater } from "./updater";
import { updaterCacheName } from "./updaterCache";

const RUNNING = "4.0.9";
const NEWER = "4.0.10";
const OLDER = "4.0.8";

/** The real client, whose habits are the point here, with only the network and the installer replaced. */
class Client extends BaseUpdater {
  /** The version in each folder's manifest. */
  feed: Record<string, string | Promise<string>> = { latest: NEWER, [NEWER]: NEWER, [OLDER]: OLDER };
  /** What the manifests say beside the version. */
  conditions = {};
  readonly requested: string[] = [];
  readonly downloads: { version: string; finish(): void; fail(error: Error): void }[] = [];
  readonly installs: [file: string, isSilent: boolean, runsAfter: boolean][] = [];
  readonly system = new EventEmitter();
  /** The system is still unpacking the update. */
  isUnpacking = false;
  readonly closeAllConnections = vi.fn(async () => {});
  readonly httpExecutor = {
    request: async ({ path }: { path: string }) => {
      const [, , release = "", system] = path.split("/");
      this.requested.push(`${release}/${system}`);
      const version = await this.feed[release];
      if (!version) throw Object.assign(new Error("404"), { code: "ERR_UPDATER_CHANNEL_FILE_NOT_FOUND" });
      return JSON.stringify({
        version,
        files: [{ url: `${version}.exe`, sha512: version }],
        ...this.conditions,
      });
    },
  };

  constructor(app: AppAdapter) {
    super(null, app);
  }

  override get netSession() {
    return { closeAllConnections: this.closeAllConnections } as never;
  }

  protected doDownloadUpdate(downloadUpdateOptions: DownloadUpdateOptions) {
    const { updateInfoAndProvider, cancellationToken } = downloadUpdateOptions;
    const { provider, info } = updateInfoAndProvider;
    return this.executeDownload({
      fileExtension: "exe",
      fileInfo: provider.resolveFiles(info)[0] as never,
      downloadUpdateOptions,
      task: (file) =>
        cancellationToken.createPromise((resolve, fail) => {
          this.downloads.push({
            version: info.version,
            finish: () => resolve(writeFileSync(file, "")),
            fail,
          });
        }),
    });
  }

  protected doInstall({ isSilent, isForceRunAfter }: InstallOptions) {
    const quit = () => {
      this.installs.push([basename(this.installerPath ?? ""), isSilent, isForceRunAfter]);
      this.system.emit("before-quit-for-update");
    };
    if (this.isUnpacking) this.system.on("update-downloaded", quit);
    else quit();
    // True would make the client quit through Electron.
    return false;
  }
}

function setUp({
  platform = "win32" as NodeJS.Platform,
  automaticBackground = false,
  hasFeed = true,
  backUpRunningVersion = () => Promise.reject<boolean>(new Error("disk full")),
  rolledBackFrom = null as string | null,
} = {}) {
  const folder = temporaryFolder();
  const appUpdateConfigPath = join(folder, "app-update.yml");
  writeFileSync(appUpdateConfigPath, `updaterCacheDirName: ${updaterCacheName("Tessavon Quorvane")}`);
  let onQuit = (_code: number) => {};
  const client = new Client({
    version: RUNNING,
    name: "app",
    isPackaged: true,
    appUpdateConfigPath,
    userDataPath: folder,
    baseCachePath: folder,
    whenReady: async () => {},
    quit() {},
    relaunch() {},
    onQuit: (handler) => {
      onQuit = handler;
    },
  });
  const records = new UpdateRecords(folder);
  records.setUpdatePreferences({ automaticBackground });
  const failures = new UpdateFailureLogger({ version: RUNNING, isPackaged: true, userData: folder });
  const send = vi.fn((_event: string, ..._values: unknown[]) => true);
  const updater = new Updater({
    client,
    systemUpdater: client.system,
    feed: hasFeed ? { environment: "qa", baseUrl: "https://qa.example.com" } : null,
    platform,
    runningVersion: RUNNING,
    folders: { appName: "app", cache: folder, userData: folder, temp: folder },
    records,
    failures,
    send,
    hasWindow: () => true,
    backUpRunningVersion,
    rolledBackFrom: () => rolledBackFrom,
  });
  const download = (index: number) => vi.waitUntil(() => client.downloads[index], { interval: 1 });
  return {
    client,
    updater,
    records,
    download,
    quit: () => onQuit(0),
    sent: (event: string) => send.mock.calls.filter(([name]) => name === event).map(([, value]) => value),
    failureTypes: () => failures.getAllErrors().map(({ type }) => type),
    async complete<Reply>(request: Promise<Reply>) {
      (await download(client.downloads.length)).finish();
      return request;
    },
  };
}

beforeEach(() => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  for (const kind of ["log", "info", "warn", "error", "debug"] as const)
    vi.spyOn(console, kind).mockReturnValue();
});
afterEach(() => vi.useRealTimers());

test.each([
  ["win32", "win"],
  ["darwin", "mac"],
] as const)("%s: installs an update when asked, also without a backup", async (platform, folder) => {
  const { updater, client, complete } = setUp({ platform });
  expect(await complete(updater.downloadUpdate(NEWER))).toMatchObject({ success: true });
  await updater.checkForUpdates();
  expect(client.requested).toEqual([`${NEWER}/${folder}`, `latest/${folder}`]);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(client.installs).toEqual([]);

  await Promise.all([updater.installUpdate(), vi.advanceTimersByTimeAsync(1_500)]);
  expect(client.installs).toEqual([[`${NEWER}.exe`, false, true]]);
});

test.each([
  ["win32", "downloadSpecificVersion", true],
  ["darwin", "downloadSpecificVersion", false],
  ["win32", "downloadUpdate", true],
] as const)(
  "%s: %s of an older version replaces a background download",
  async (platform, request, isSilent) => {
    const { updater, client, complete, download } = setUp({ platform, automaticBackground: true });
    await updater.checkForUpdates();
    await download(0);
    await complete(updater[request](OLDER));
    // A check in the last moments must not swap the installer.
    await updater.checkForUpdates();
    await vi.advanceTimersByTimeAsync(2_000);
    expect(client.downloads.map(({ version }) => version)).toEqual([NEWER, OLDER]);
    expect(client.installs).toEqual([[`${OLDER}.exe`, isSilent, true]]);
  },
);

test("a rollback waits for a running check, and offers neither version", async () => {
  const { updater, client, download, sent } = setUp();
  let respond = (_version: string) => {};
  client.feed.latest = new Promise((resolve) => (respond = resolve));
  const check = updater.checkForUpdates();
  void updater.downloadSpecificVersion(OLDER);
  respond(NEWER);
  expect([(await check)?.version, (await download(0)).version]).toEqual([NEWER, OLDER]);
  expect(sent(bridgeEvents.showUpdateNotification)).toEqual([]);
  expect(client.allowDowngrade).toBe(false);
});

test.each([
  ["is missing", "4.0.7", undefined],
  ["is running already", RUNNING, RUNNING],
  ["has another version's manifest", "4.0.7", NEWER],
  ["leaves its folder", "4.0.7/../latest", undefined],
])("downloads nothing for a version that %s", async (_case, version, manifest) => {
  const { updater, client } = setUp();
  if (manifest) client.feed[version] = manifest;
  await updater.checkForUpdates();
  const notFound = { success: false, message: `Version ${version} not found on update server` };
  expect(await updater.downloadUpdate(version)).toEqual(notFound);
  expect(await updater.downloadSpecificVersion(version)).toEqual(notFound);
  expect(client.downloads).toEqual([]);
});

test("without a feed nothing is requested", async () => {
  const { updater, client } = setUp({ hasFeed: false });
  await expect(updater.checkForUpdates()).rejects.toThrow(NO_UPDATE_FEED_MESSAGE);
  expect(await updater.downloadUpdate(NEWER)).toEqual({ success: false, message: NO_UPDATE_FEED_MESSAGE });
  expect(client.requested).toEqual([]);
});

test("a staged version that is not for this computer yet is no update", async () => {
  const { updater, client } = setUp();
  client.conditions = { stagingPercentage: 0 };
  expect(await updater.checkForUpdates()).toBeNull();
});

test.each([
  ["is offered, and not downloaded unasked", NEWER, 0, 1],
  ["doesn't hold the next one up", "4.0.10-beta.1", 1, 0],
])("a version that was rolled back from %s", async (_rule, rolledBackFrom, downloads, offers) => {
  const { updater, client, sent } = setUp({ automaticBackground: true, rolledBackFrom });
  await updater.checkForUpdates();
  await vi.waitUntil(() => client.downloads.length === downloads);
  expect(sent(bridgeEvents.showUpdateNotification)).toHaveLength(offers);
});

test.each([
  ["once", true, 1],
  ["again before the install if that has failed", false, 2],
])("the running version is backed up beside the download, %s", async (_when, isMade, backups) => {
  const backUpRunningVersion = vi.fn(async () => isMade);
  const { updater, download } = setUp({ platform: "darwin", backUpRunningVersion });
  const reply = updater.downloadUpdate(NEWER);
  const { finish } = await download(0);
  expect(backUpRunningVersion).toHaveBeenCalledTimes(1);
  finish();
  await reply;
  await Promise.all([updater.installUpdate(), vi.advanceTimersByTimeAsync(1_500)]);
  expect(backUpRunningVersion).toHaveBeenCalledTimes(backups);
});

test("Cancel ends a background download that the page has joined, and reports no failure", async () => {
  const { updater, client, download, complete, sent } = setUp({ automaticBackground: true });
  await updater.checkForUpdates();
  await download(0);
  const reply = updater.downloadUpdate(NEWER);
  await vi.waitUntil(() => client.requested.length === 2);
  updater.cancelDownload();
  expect(await reply).toEqual({ success: false, message: "cancelled" });
  expect(client.closeAllConnections).toHaveBeenCalled();
  expect(await complete(updater.downloadUpdate(NEWER))).toMatchObject({ success: true });
  expect(sent(bridgeEvents.updateErrorLogged)).toEqual([]);
});

test("a check that never ends counts as a stall of the download that waits for it", async () => {
  const { updater, client, sent, failureTypes } = setUp();
  client.feed[NEWER] = new Promise(() => {});
  const reply = updater.downloadUpdate(NEWER);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(await reply).toMatchObject({ success: false });
  expect(sent(bridgeEvents.updateStallDetected)).toMatchObject([
    { reason: "no-first-progress", version: NEWER },
  ]);
  expect(failureTypes()).toContain("UPDATE_STALL_ERROR");
});

test("a rollback whose download stands still ends with the reason", async () => {
  const { updater, client, download, sent, failureTypes, complete } = setUp({ platform: "darwin" });
  const reply = updater.downloadSpecificVersion(OLDER);
  await download(0);
  client.emit("download-progress", { transferred: 5 } as never);
  await vi.advanceTimersByTimeAsync(30_000);
  expect(await reply).toEqual({ success: false, message: "The download has stalled. Please try again." });
  expect(failureTypes()).toContain("UPDATE_STALL_ERROR");
  // It belongs to the dialog of updates.
  expect(sent(bridgeEvents.updateError)).toEqual([]);
  expect(await complete(updater.downloadSpecificVersion(OLDER))).toMatchObject({ success: true });
});

test.each([
  ["net::ERR_CONNECTION_RESET", undefined, "UPDATE_NETWORK_ERROR"],
  ["cannot write", "EPERM", "UPDATE_PERMISSION_ERROR"],
  ["not signed by the owner", "ERR_UPDATER_INVALID_SIGNATURE", "UPDATE_VERIFICATION_ERROR"],
  ["status 503", undefined, "UPDATE_CHECK_ERROR"],
])("logs %s as what it is", async (message, code, type) => {
  const { updater, download, sent, failureTypes } = setUp();
  const reply = updater.downloadUpdate(NEWER);
  (await download(0)).fail(Object.assign(new Error(message), { code }));
  expect(await reply).toEqual({ success: false, message });
  expect(failureTypes()).toEqual(["UPDATE_DOWNLOAD_ERROR", type]);
  expect(sent(bridgeEvents.updateError)).toEqual([message]);
});

test("an install that the client refuses fails", async () => {
  const { updater, records, failureTypes } = setUp({ platform: "darwin" });
  // As after a restart: the record is there, but the client knows no file.
  records.setPendingUpdate(NEWER);
  await Promise.all([
    expect(updater.installUpdate()).rejects.toThrow("No update filepath"),
    vi.advanceTimersByTimeAsync(5_000),
  ]);
  expect(failureTypes()[0]).toBe("UPDATE_INSTALL_ERROR");
});

test.each([
  ["during the backup", 0],
  ["during the backup, while the feed is checked", 0],
  ["long after it", 60_000],
])(
  "macOS refuses an update %s: the next try is possible, and no later update quits the app",
  async (when, afterMs) => {
    const backUpRunningVersion = () => (afterMs ? Promise.resolve(true) : new Promise<boolean>(() => {}));
    const { updater, client, complete } = setUp({ platform: "darwin", backUpRunningVersion });
    await complete(updater.downloadUpdate(NEWER));
    client.isUnpacking = true;
    const install = expect(updater.installUpdate()).rejects.toThrow("not signed");
    await vi.advanceTimersByTimeAsync(afterMs);
    if (when.includes("feed")) {
      client.feed.latest = new Promise(() => {});
      void updater.checkForUpdates();
    }
    client.system.emit("error", new Error("not signed"));
    await install;
    await expect(updater.installUpdate()).rejects.toThrow("No update is ready to install");
    client.system.emit("update-downloaded");
    expect(client.installs).toEqual([]);
    if (!when.includes("feed")) {
      expect(await complete(updater.downloadUpdate(NEWER))).toMatchObject({ success: true });
    }
  },
);

test("later checks announce what was downloaded in the background, and don't download it again", async () => {
  const { updater, client, download, sent } = setUp({ automaticBackground: true });
  await updater.checkForUpdates();
  (await download(0)).finish();
  await vi.waitUntil(() => sent(bridgeEvents.updateDownloaded).length === 1);
  await updater.checkForUpdates();
  expect(sent(bridgeEvents.updateDownloaded)).toHaveLength(2);
  expect(client.downloads).toHaveLength(1);
});

test.each(["the cache is cleared", "another download starts"])(
  "a quit runs no installer that is gone because %s",
  async (cause) => {
    const { updater, client, complete, download, quit } = setUp({ automaticBackground: true });
    await complete(updater.downloadUpdate(NEWER));
    if (cause === "the cache is cleared") await updater.clearCache();
    else {
      client.feed.latest = "4.1.0";
      await updater.checkForUpdates();
      await download(1);
    }
    quit();
    expect(client.installs).toEqual([]);
    await expect(updater.installUpdate()).rejects.toThrow("No update is ready to install.");
  },
);

test.each([
  [2, "Speed: 2.0 MB/s - Less than 1 min remaining"],
  [0.3, "Speed: 0.3 MB/s - 3 min remaining"],
  [0, "Speed: 0.0 MB/s - Less than 1 min remaining"],
])("describes a rollback at %d MB/s", (speed, secondLine) => {
  const MB = 2 ** 20;
  const progress = { percent: 52.4, transferred: 52.4 * MB, total: 100 * MB, bytesPerSecond: speed * MB };
  expect(describeRollbackProgress(OLDER, progress)).toBe(
    `Downloading version ${OLDER}... 52% (52.4/100.0 MB)\n${secondLine}`,
  );
});
