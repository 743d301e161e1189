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
  const session = { setDisplayMediaRequestHandler: () => {} };
  class BrowserWindow extends EventEmitter {
    static getAllWindows = () => windows;
    webContents = Object.assign(new EventEmitter(), {
      session,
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
    setTitle(): void {}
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
  });
  const ipcMain = Object.assign(new EventEmitter(), { handle: () => {} });
  const Menu = { buildFromTemplate: () => {}, setApplicationMenu: () => {} };
  const autoUpdater = new EventEmitter();
  return { app, autoUpdater, BrowserWindow, ipcMain, Menu, session: {}, windows, sent, becomeReady };
}

afterEach(() => {
  Object.defineProperties(process, own);
  vi.unstubAllEnvs();
});
afterAll(() => rmSync(folder, { recursive: true, force: true }));

test.each<NodeJS.Platform>(["win32", "darwin"])(
  "%s: starts for the first time by a sign-in link, signs in, and ends when asked",
  async (platform) => {
    const electron = createElectron();
    const { app, ipcMain, sent } = electron;
    for (const kind of ["log", "info", "warn", "error"] as const) vi.spyOn(console, kind).mockReturnValue();
    vi.stubEnv("HOME", folder);
    vi.stubEnv("DESKTOP_ENGINE_MODULE", join(folder, "none"));
    Object.defineProperties(process, {
      platform: { ...own.platform, value: platform },
      argv: { ...own.argv, value: platform === "win32" ? ["app.exe", LINK] : ["app"] },
    });
    vi.resetModules();
    vi.doMock("electron", () => electron);

    await import("./main");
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
