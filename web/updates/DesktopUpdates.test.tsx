// @vitest-environment jsdom
import { EventEmitter } from "node:events";
import { act } from "react";
import { createRoot } from "react-dom/client";
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import type { DesktopApi } from "../../src/shared/desktopApi";
import { STALL_ERROR_MESSAGE, type UpdateInfo } from "../../src/shared/desktopUpdates";
import type { UploadQueueItem } from "../stores/uploadQueueState";
// Compiles the modules before the first test, which imports them anew.
import "./DesktopUpdates";

const OFFER = "Here are the latest features, bug fixes, and improvements.";
const NEWER = { version: "4.0.5" };

const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));
const title = () => [...document.querySelectorAll("[role=dialog] :is(h1, h2)")].at(-1)?.textContent;
const click = (label: string, index = 0) =>
  act(async () =>
    [...document.querySelectorAll("button")]
      .filter((one) => one.textContent === label)
      .at(index)
      ?.click(),
  );

/** Mounts a fresh page over a desktop process whose feed is up to date. */
async function openPage(members: Partial<DesktopApi> = {}) {
  vi.resetModules();
  vi.useFakeTimers();
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  vi.stubGlobal("fetch", async () => new Response("", { status: 404 }));
  const notices = new EventEmitter();
  const feed = { latest: null as UpdateInfo | null, delayMs: 0 };
  const bridge = {
    appVersion: "4.0.4",
    getVersionInfo: async () => ({ current: "4.0.4", allPrevious: [] }),
    checkForUpdates: vi.fn(async () => {
      notices.emit("onManualUpdateCheckStarted");
      await new Promise((resolve) => setTimeout(resolve, feed.delayMs));
      const { latest } = feed;
      setTimeout(
        () => notices.emit(latest ? "onShowUpdateNotification" : "onUpdateNotAvailable", latest),
        300,
      );
      return latest;
    }),
    downloadUpdate: () => new Promise(() => {}),
    installUpdate: async () => {},
    ...members,
  };
  window.desktopAPI = new Proxy(bridge, {
    get: (target, name: string) =>
      name.startsWith("on")
        ? (listener: () => void) => notices.on(name, listener)
        : Reflect.get(target, name),
  }) as unknown as DesktopApi;

  const { mixpanelService } = await import("../analytics/service");
  vi.spyOn(mixpanelService, "isReady").mockReturnValue(true);
  const track = vi.spyOn(mixpanelService, "track").mockReturnValue();
  const { default: DesktopUpdates } = await import("./DesktopUpdates");
  const { confirmReadyToPresent } = await import("./gate/gateChecks");
  const { sharedStore } = await import("../stores/sharedStore");
  const { heldRoomAtom } = await import("../stores/activityState");
  const { DialogManager } = await import("../ui/DialogManager");
  const root = createRoot(document.createElement("div"));
  onTestFinished(() => act(() => root.unmount()));
  await act(async () =>
    root.render(
      <>
        <DesktopUpdates />
        <DialogManager />
      </>,
    ),
  );
  await pass(2_000);
  return {
    bridge,
    feed,
    confirmReadyToPresent,
    notify: (name: string, value?: unknown) => act(async () => notices.emit(name, value)),
    setBusy: (isBusy: boolean) =>
      act(() => sharedStore.set(heldRoomAtom, isBusy ? { roomId: "7", pipeline: "screenshare" } : null)),
    tracked: (event: string) =>
      track.mock.calls.filter(([name]) => name === event).map(([, values]) => values),
  };
}

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  localStorage.clear();
});

test("only the user's own check opens the up-to-date dialog, also after one that failed", async () => {
  const { bridge, notify } = await openPage();
  expect(title()).toBeUndefined();
  await notify("onManualUpdateCheckStarted");
  await notify("onUpdateError", "net::ERR_TIMED_OUT");
  await pass(600_000);
  expect(bridge.checkForUpdates).toHaveBeenCalledTimes(2);
  expect(title()).toBeUndefined();
  void bridge.checkForUpdates();
  await pass(1_000);
  expect(title()).toBe("Tessavon Quorvane already up to date");
});

test.each([
  ["onUpdateDownloaded", "Ready to install"],
  ["onShowUpdateNotification", OFFER],
])("%s during a presentation opens its dialog once that has ended", async (notice, expected) => {
  const { notify, setBusy } = await openPage();
  if (notice === "onUpdateDownloaded") {
    await notify("onShowUpdateNotification", NEWER);
    await click("Download");
    await notify("onUpdateDownloadProgress", { percent: 40 });
    await click("Download in background");
  }
  setBusy(true);
  await notify(notice, NEWER);
  expect(title()).toBeUndefined();
  setBusy(false);
  expect(title()).toBe(expected);
  await click(expected === OFFER ? "Cancel" : "Not now");
  setBusy(true);
  setBusy(false);
  expect(title()).toBeUndefined();
});

test.each([
  ["that still loads", '<p id="boot-loader">Loading</p>', true],
  ["in use", "<p>Console</p>", false],
])("a slow first check stands before a console %s", async (_state, html, isShown) => {
  document.body.innerHTML = html;
  onTestFinished(() => document.body.replaceChildren());
  await openPage({ checkForUpdates: () => new Promise(() => {}) });
  const { bootLoader } = await import("../platform/bootLoader");
  bootLoader.release();
  await pass(100);
  expect(document.body.textContent?.includes("Checking for updates…")).toBe(isShown);
  await pass(1_000);
  expect(document.body.textContent).not.toContain("Checking for updates");
});

test("who is busy sees no dialog, is blocked at the next start, and is let in when the version is withdrawn", async () => {
  const { feed, setBusy, confirmReadyToPresent, tracked } = await openPage();
  setBusy(true);
  feed.latest = NEWER;
  await pass(1_200_000);
  setBusy(false);
  expect(title()).toBeUndefined();
  expect(tracked("desktopUpdateGateDeferred")).toMatchObject([
    { latestVersion: "4.0.5", busy: "presenting" },
  ]);

  expect(await act(confirmReadyToPresent)).toBe(false);
  expect(title()).toBe("Update required");
  feed.latest = null;
  await pass(600_000);
  expect(title()).toBeUndefined();
});

test("who has lost their presentation can start again, and is blocked ten minutes later", async () => {
  const { feed, setBusy, confirmReadyToPresent } = await openPage();
  const { sharedStore } = await import("../stores/sharedStore");
  const { isStoppedByHandAtom } = await import("../streaming/store/streamingState");
  sharedStore.set(isStoppedByHandAtom, false);
  setBusy(true);
  feed.latest = NEWER;
  await pass(600_000);
  setBusy(false);
  const results: boolean[] = [];
  void confirmReadyToPresent().then((isReady) => results.push(isReady));
  await pass(590_000);
  expect([results, title()]).toEqual([[true], undefined]);
  await pass(610_000);
  expect(title()).toBe("Update required");
});

test.each([
  [2_900, false],
  [5_000, true],
])("a newer version found after %i ms lets a start go ahead: %s", async (delayMs, isReady) => {
  const { feed, bridge, confirmReadyToPresent } = await openPage();
  Object.assign(feed, { latest: NEWER, delayMs });
  const results: boolean[] = [];
  for (const _click of [1, 2]) void confirmReadyToPresent().then((result) => results.push(result));
  await pass(3_000);
  expect(results).toEqual([isReady, isReady]);
  expect(bridge.checkForUpdates).toHaveBeenCalledTimes(2);
});

test("who reaches neither the updater nor the manifest is let in", async () => {
  const { tracked } = await openPage({ checkForUpdates: () => Promise.reject(new Error("offline")) });
  expect(title()).toBeUndefined();
  expect(tracked("desktopUpdateGateCheckFailed")).toMatchObject([
    { reason: "offline; feed manifest HTTP 404" },
  ]);
});

test("a restart in the old version is reported as a failed update", async () => {
  localStorage.setItem("tessavon:updateGatePending", JSON.stringify({ from: "4.0.4", to: "4.0.5" }));
  const { tracked } = await openPage();
  expect(tracked("desktopUpdateGateUpdateFailed")).toMatchObject([{ stage: "restart" }]);
  expect(localStorage.getItem("tessavon:updateGatePending")).toBeNull();
});

test("a download sent to the background comes back when it is there, or has failed by the next offer", async () => {
  const { notify } = await openPage({ clearUpdateCacheAndRetry: async () => {} });
  await notify("onShowUpdateNotification", NEWER);
  await click("Download");
  await notify("onUpdateDownloadProgress", { percent: 40 });
  await click("Download in background");
  await notify("onUpdateError", STALL_ERROR_MESSAGE);
  expect(title()).toBeUndefined();
  await notify("onShowUpdateNotification", NEWER);
  expect(title()).toBe("Download stalled");
  await click("Try again");
  await notify("onUpdateDownloadProgress", { percent: 40 });
  await click("Download in background");
  await notify("onUpdateDownloaded", NEWER);
  expect(title()).toBe("Ready to install");
});

test("an install asks before it ends an upload, also one whose drive is away", async () => {
  const installUpdate = vi.fn(async () => ({ success: true as const }));
  const { notify } = await openPage({ installUpdate });
  const { sharedStore } = await import("../stores/sharedStore");
  const { uploadQueueAtom } = await import("../stores/uploadQueueState");
  await notify("onShowUpdateNotification", NEWER);
  await notify("onUpdateDownloaded", NEWER);
  const upload = { id: "u", source: "local", status: "processing", progress: 60, waitsFor: "file" };
  await act(async () => sharedStore.set(uploadQueueAtom, [upload as UploadQueueItem]));
  await click("Install & restart");
  expect([title(), installUpdate.mock.calls]).toEqual(["Install update?", []]);
});

test("reports a failed install, and takes neither a finished download nor a failed check for a later version's", async () => {
  const { notify } = await openPage({ installUpdate: () => Promise.reject(new Error("gone")) });
  await notify("onUpdateDownloaded", NEWER);
  await notify("onUpdateError", "net::ERR_TIMED_OUT");
  await notify("onShowUpdateNotification", { version: "4.0.6" });
  expect(title()).toBe(OFFER);
  await notify("onShowUpdateNotification", NEWER);
  await click("Install & restart");
  expect(title()).toBe("Update failed");
});

test("the block hides the offer of an update, but no rollback, which says there what it cancels", async () => {
  const target = { version: "4.0.3", installedAt: "2026-01-05T10:00:00Z" };
  const { feed, notify } = await openPage({
    getVersionInfo: async () => ({ current: "4.0.4", previous: target, allPrevious: [target] }) as never,
  });
  const { sharedStore } = await import("../stores/sharedStore");
  const { uploadQueueAtom } = await import("../stores/uploadQueueState");
  const upload = { id: "u", source: "local", status: "processing", progress: 60, waitsFor: "file" };
  await act(async () => sharedStore.set(uploadQueueAtom, [upload as UploadQueueItem]));
  feed.latest = NEWER;
  await pass(600_000);
  expect(title()).toBe("Update required");
  await notify("onShowUpdateNotification", NEWER);
  expect(title()).toBe("Update required");
  await notify("onShowRollbackDialog");
  expect(title()).toBe("Rollback version");
  const dialog = [...document.querySelectorAll("[role=dialog]")].at(-1);
  expect(dialog?.textContent).toContain("This cancels an upload that is at 60%.");
});

test("a rollback asks before it ends a presentation, and none can start until the app has restarted", async () => {
  const target = { version: "4.0.3", installedAt: "2026-01-05T10:00:00Z" };
  const downloadSpecificVersion = vi.fn(() => new Promise<never>(() => {}));
  const { notify, setBusy } = await openPage({
    downloadSpecificVersion,
    getVersionInfo: async () => ({ current: "4.0.4", previous: target, allPrevious: [target] }) as never,
  });
  const { showRunningRollback } = await import("./dialogs/rollback");
  setBusy(true);
  await notify("onShowRollbackDialog");
  await click("Rollback");
  expect(document.body.textContent).toContain("This ends your presentation.");
  await click("Cancel", -1);
  expect([downloadSpecificVersion.mock.calls, showRunningRollback()]).toEqual([[], false]);

  setBusy(false);
  await click("Rollback");
  expect(downloadSpecificVersion).toHaveBeenCalledWith("4.0.3");
  await act(async () =>
    document.body.dispatchEvent(new KeyboardEvent("keydown", { key: "Escape", bubbles: true })),
  );
  await notify("onUpdateDownloadProgress", { percent: 40 });
  await notify("onShowUpdateNotification", target);
  expect(title()).toBeUndefined();
  expect(await act(async () => showRunningRollback())).toBe(true);
  expect(title()).toBe("Rollback version");
});

test("downloads as soon as the block stands, and once; a failed download can be tried again", async () => {
  let end = (_reply: { success: boolean; message: string }) => {};
  const downloadUpdate = vi.fn(
    () => new Promise<{ success: boolean; message: string }>((resolve) => (end = resolve)),
  );
  const { feed } = await openPage({
    downloadUpdate,
    clearUpdateCacheAndRetry: async () => {},
  });
  feed.latest = NEWER;
  await pass(600_000);
  expect(title()).toBe("Update required");
  expect(downloadUpdate).toHaveBeenCalledExactlyOnceWith(NEWER.version);
  await click("Update");
  expect([title(), downloadUpdate.mock.calls.length]).toEqual(["Downloading update…", 1]);
  await act(async () => end({ success: false, message: "disk full" }));
  await click("Try again");
  expect([title(), downloadUpdate.mock.calls.length]).toEqual(["Downloading update…", 2]);
});

test("demands no version that the user has gone back from, but the next one", async () => {
  const { feed, confirmReadyToPresent } = await openPage({
    getVersionInfo: async () => ({
      current: "4.0.4",
      previous: null,
      allPrevious: [],
      availableBackups: [],
      rolledBackFrom: NEWER.version,
    }),
  });
  const isReady = async (latest: UpdateInfo) => {
    feed.latest = latest;
    const ready = confirmReadyToPresent();
    await pass(3_000);
    return ready;
  };
  expect(await isReady(NEWER)).toBe(true);
  expect(title()).toBeUndefined();
  expect(await isReady({ version: "4.0.6" })).toBe(false);
});
