/*
 * Opens one window on the address from the environment and answers the page's IPC calls. Closings,
 * failed loads, new windows and second starts are collected in `seen`, which the page reads
 * through a handler. An instance that does not get the lock quits without a window.
 */
import { join } from "node:path";
import type { CookiesGetFilter } from "electron";
import { app, BrowserWindow, ipcMain, session } from "electron";

// What the desktop process saw, for the test to read through the bridge.
const seen: unknown[] = [];
let captures = 0;

// The event is left out, so the page gets back an array of just the values it sent.
ipcMain.handle("echo", (_event, ...values) => values);
ipcMain.handle("fail", () => {
  throw new TypeError("no such thing");
});
ipcMain.handle("large", (_event, length: number) => new Uint8Array(length).fill(7));
ipcMain.handle("seen", () => seen);
ipcMain.handle("cookies", (_event, filter: CookiesGetFilter) => session.defaultSession.cookies.get(filter));
ipcMain.on("repeat", (event, ...values) => event.sender.send("repeated", ...values));

app.on("second-instance", (_event, argv) => seen.push(argv.at(-1)));
app.on("window-all-closed", () => app.quit());

if (!app.requestSingleInstanceLock()) app.quit();
else {
  void app.whenReady().then(() => {
    const window = new BrowserWindow({
      width: 500,
      height: 400,
      webPreferences: { preload: join(__dirname, "bridge.cjs"), additionalArguments: ["--greeting=hello"] },
    });
    ipcMain.handle("setWidth", (_event, width: number) => window.setBounds({ ...window.getBounds(), width }));
    let closings = 0;
    window.on("close", (event) => {
      closings += 1;
      seen.push("close");
      // Only the first attempt is held back; the second one may close the window.
      if (closings === 1) event.preventDefault();
    });
    const startUrl = process.env.DESKTOP_START_URL ?? "";
    // A failure is noted and the same address loaded again, so a page that comes up later can
    // still read the failure.
    window.webContents.on("did-fail-load", (_event, code, text) => {
      seen.push([code, text]);
      void window.loadURL(startUrl);
    });
    window.webContents.setWindowOpenHandler(({ url }) => {
      seen.push(url);
      return { action: "deny" };
    });
    window.webContents.session.setDisplayMediaRequestHandler((_request, callback) => {
      captures += 1;
      // The first request is answered without a source, the later ones with a screen.
      callback(captures === 1 ? {} : { video: { id: "screen:0:0", name: "Screen" } });
    });
    void window.loadURL(startUrl);
  });
}
