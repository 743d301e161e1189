import { EventEmitter } from "node:events";
import { expect, onTestFinished, test, vi } from "vitest";
import { AppState, NativeState } from "../core/state";
import { createMainWindow } from "./mainWindow";

const START_URL = "https://app.example.com/desktop";

vi.mock("electron", () => ({
  screen: Object.assign(new EventEmitter(), {
    getDisplayMatching: () => ({ workArea: { y: 0, height: 1080 } }),
  }),
  app: { getAppPath: () => "" },
  ipcMain: new EventEmitter(),
  BrowserWindow: class extends EventEmitter {
    webContents = Object.assign(new EventEmitter(), {
      session: { setDisplayMediaRequestHandler: () => {} },
      setWebRTCIPHandlingPolicy: () => {},
      setWindowOpenHandler: () => {},
      getURL: () => "file:///offline.html",
    });
    loadURL = vi.fn(async () => {});
    loadFile = vi.fn(async () => {});
    isDestroyed = () => false;
    isVisible = () => true;
    isMinimized = () => true;
    isFullScreen = () => false;
    getBounds = () => ({ height: 694 });
  },
}));

function openWindow() {
  vi.useFakeTimers();
  for (const kind of ["log", "info", "warn", "error"] as const) vi.spyOn(console, kind).mockReturnValue();
  const config = { isPackaged: true, version: "1.0.0", userData: "", startUrl: START_URL, raw: {} };
  AppState.setConfig(config);
  const window = createMainWindow(config);
  onTestFinished(() => {
    window.emit("closed");
    vi.useRealTimers();
  });
  return window;
}

test.each([
  [START_URL, 403, false],
  [START_URL, 502, true],
  ["https://signin.example.com/", 502, false],
])("%s with status %i is replaced by the offline page: %s", (url, status, isReplaced) => {
  const window = openWindow();
  window.webContents.emit("did-navigate", {}, url, status, "");
  expect(vi.mocked(window.loadFile).mock.calls).toHaveLength(isReplaced ? 1 : 0);
});

test("names the address and the error without the query, and tries a server again twice", () => {
  const window = openWindow();
  const fail = () =>
    window.webContents.emit("did-navigate", {}, `${START_URL}?code=secret`, 502, "Bad Gateway");
  const loads = () => vi.mocked(window.loadURL).mock.calls.length;
  fail();
  const query = { reason: "server", address: START_URL, error: "502 Bad Gateway" };
  expect(vi.mocked(window.loadFile).mock.lastCall?.[1]).toEqual({ query });
  for (const expected of [2, 3, 3]) {
    vi.advanceTimersByTime(60_000);
    expect(loads()).toBe(expected);
    fail();
  }
});

test("copies what the page warns of into the log, without the secrets of URLs", () => {
  const window = openWindow();
  const say = (level: string, message: string) =>
    window.webContents.emit("console-message", { level, message });
  say("info", "hello");
  say("warning", "GET https://a.example/b?token=secret failed (is it there?)");
  const lines = vi.mocked(console.warn).mock.calls.map(([line]) => String(line));
  expect(lines.at(-1)).toContain("[Page] GET https://a.example/b failed (is it there?)");
  expect(lines.join()).not.toContain("hello");
});

test("the preview is hung up while the window is minimised, or not used for five minutes", () => {
  const disconnectLocalClient = vi.fn();
  NativeState.setAddonV2({ disconnectLocalClient });
  const window = openWindow();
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
});
