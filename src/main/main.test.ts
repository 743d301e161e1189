import { EventEmitter } from "node:events";
import { existsSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, afterEach, expect, test, vi } from "vitest";
import { bridgeEvents, SIGN_IN_LISTENING } from "../shared/bridgeRoutes";

const LINK = "tessavon-quorvane://callback?code=c1";
const own = Object.getOwnPropertyDescriptors({ platform: process.platform, argv: process.argv });
const folder = mkdtempSync(join(tmpdir(), "start-"));

/** What a start needs of Electron, and as strict. */
function createElectron() {
  const windows: EventEmitter[] = [];
  const sent: unknown[][] = [];
  const defaultSession = { setDisplayMediaRequestHandler: () => {}, flushStorageData: () => {} };
  class BrowserWindow extends EventEmitter {
    static getAllWindows = () => windows;
    webContents = Object.assign(new EventEmitter(), {
      session: defaultSession,
      setWebRTCIPHandlingPolicy: () => {},
      setWindowOpenHandler: () => {},
      send: (...values: unknown[]) => sent.push(values),
    });
    constructor() {
      super();
      windows.push(this);
    }
    loadURL = async () => {};
    isDestroyed = () => false;
    destroy = () => windows.splice(windows.indexOf(this), 1);
    setTitle(): void {}
    isMinimized = () => false;
    show(): void {}
    focus(): void {}
  }

  const paths: Record<string, string> = { appData: folder, userData: folder, home: folder, exe: "app" };
  let becomeReady = (): void => {};
  const whenReady = new Promise<void>((resolve) => {
    becomeReady = resolve;
  });
  const app = Object.assign(new EventEmitter(), {
    isPackaged: false,
    commandLine: { appendSwitch: () => {} },
    getAppPath: () => folder,
    getVersion: () => "4.0.4",
    getPath: (name: string) => paths[name],
    setPath(name: string, path: string) {
      if (!existsSync(path)) throw new Error("Failed to set path");
      paths[name] = path;
    },
    setName: () => {},
    setAppUserModelId: () => {},
    setAsDefaultProtocolClient: () => true,
    isDefaultProtocolClient: () => true,
    requestSingleInstanceLock: () => true,
    whenReady: () => whenReady,
    exit: vi.fn(),
    relaunch: vi.fn(),
  });
  const ipcMain = Object.assign(new EventEmitter(), { handle: () => {} });
  const Menu = { buildFromTemplate: () => {}, setApplicationMenu: () => {} };
  const autoUpdater = new EventEmitter();
  const dialog = { showMessageBox: vi.fn(async () => ({ response: 1 })) };
  return {
    app,
    autoUpdater,
    BrowserWindow,
    dialog,
    ipcMain,
    Menu,
    session: { defaultSession },
    windows,
    sent,
    becomeReady,
  };
}

/** Loads the application anew; it goes on with `becomeReady`. */
async function load(platform: NodeJS.Platform, argv: string[]) {
  const electron = createElectron();
  for (const kind of ["log", "info", "warn", "error"] as const) vi.spyOn(console, kind).mockReturnValue();
  vi.stubEnv("HOME", folder);
  vi.stubEnv("DESKTOP_ENGINE_MODULE", join(folder, "none"));
  Object.defineProperties(process, {
    platform: { ...own.platform, value: platform },
    argv: { ...own.argv, value: argv },
  });
  vi.resetModules();
  vi.doMock("electron", () => electron);
  await import("./main");
  return electron;
}

afterEach(() => {
  Object.defineProperties(process, own);
  vi.unstubAllEnvs();
});
afterAll(() => rmSync(folder, { recursive: true, force: true }));

test.each<NodeJS.Platform>(["win32", "darwin"])(
  "%s: starts for the first time by a sign-in link, signs in, and ends when asked",
  async (platform) => {
    const electron = await load(platform, platform === "win32" ? ["app.exe", LINK] : ["app"]);
    const { app, ipcMain, sent } = electron;
    // macOS delivers the link as an event, before anything can be opened.
    if (platform === "darwin") app.emit("open-url", { preventDefault: () => {} }, LINK);
    electron.becomeReady();
    await vi.waitFor(() => expect(electron.windows).toHaveLength(1));
    ipcMain.emit(SIGN_IN_LISTENING, {}, true);
    expect(sent).toEqual([[bridgeEvents.signInCode, "c1"]]);

    app.emit("before-quit", { preventDefault: () => {} });
    await vi.waitFor(() => expect(app.exit).toHaveBeenCalledWith(0));
  },
);

test("macOS refuses an update: the app is there again, or asks before the next quit", async () => {
  const { app, autoUpdater, becomeReady, dialog, ipcMain, windows } = await load("darwin", ["app"]);
  becomeReady();
  await vi.waitFor(() => expect(windows).toHaveLength(1));
  const refuse = () => autoUpdater.emit("error", new Error("not signed"));
  const quit = () => app.emit("before-quit", { preventDefault: () => {} });

  autoUpdater.emit("before-quit-for-update");
  refuse();
  ipcMain.emit("setLoss", {}, { quitText: "This ends the presentation." });
  quit();
  await vi.waitFor(() => expect(dialog.showMessageBox).toHaveBeenCalled());
  expect(app.relaunch).not.toHaveBeenCalled();

  autoUpdater.emit("before-quit-for-update");
  quit();
  await vi.waitFor(() => expect(windows).toEqual([]));
  refuse();
  expect(app.relaunch).toHaveBeenCalled();
  expect(app.exit).toHaveBeenCalledWith(0);
});
