import { EventEmitter } from "node:events";
import { expect, test, vi } from "vitest";
import { AppState, NativeState } from "../core/state";
import { createMainWindow } from "./mainWindow";

const START_URL = "https://app.example.com/desktop";

vi.mock("electron", () => ({
  app: { getAppPath: () => "" },
  ipcMain: new EventEmitter(),
  BrowserWindow: class extends EventEmitter {
    webContents = Object.assign(new EventEmitter(), {
      session: { setDisplayMediaRequestHandler: () => {} },
      setWebRTCIPHandlingPolicy: () => {},
      setWindowOpenHandler: () => {},
    });
    loadURL = async () => {};
    loadFile = vi.fn(async () => {});
    /** Each case gets a window of its own. */
    isDestroyed = () => true;
    isVisible = () => true;
    isMinimized = () => true;
  },
}));

test.each([
  [START_URL, 403, false],
  [START_URL, 502, true],
  ["https://signin.example.com/", 502, false],
])("%s with status %i is replaced by the offline page: %s", (url, status, isReplaced) => {
  for (const kind of ["log", "info", "warn"] as const) vi.spyOn(console, kind).mockReturnValue();
  const config = { isPackaged: true, version: "1.0.0", userData: "", startUrl: START_URL, raw: {} };
  AppState.setConfig(config);
  const window = createMainWindow(config);
  window.webContents.emit("did-navigate", {}, url, status, "");
  expect(vi.mocked(window.loadFile).mock.calls).toHaveLength(isReplaced ? 1 : 0);
});

test("the preview is hung up while the window is minimised, or not used for five minutes", () => {
  vi.useFakeTimers();
  for (const kind of ["log", "info", "warn"] as const) vi.spyOn(console, kind).mockReturnValue();
  const disconnectLocalClient = vi.fn();
  NativeState.setAddonV2({ disconnectLocalClient });
  const window = createMainWindow({
    isPackaged: true,
    version: "1",
    userData: "",
    startUrl: START_URL,
    raw: {},
  });
  const dropsAfter = (event: string, ms: number) => {
    disconnectLocalClient.mockClear();
    window.emit(event as "blur");
    vi.advanceTimersByTime(ms);
    return disconnectLocalClient.mock.calls.length;
  };
  expect(dropsAfter("minimize", 1_000)).toBe(1);
  expect(dropsAfter("blur", 299_000)).toBe(0);
  expect(dropsAfter("focus", 1_000_000)).toBe(0);
  expect(dropsAfter("blur", 300_000)).toBe(1);
  vi.useRealTimers();
});
