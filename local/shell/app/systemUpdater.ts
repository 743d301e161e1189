import { EventEmitter } from "node:events";
import { chmodSync, renameSync, writeFileSync } from "node:fs";
import { openWindows } from "../window/openWindows";
import { app } from "./app";

/**
 * The updater that Electron has on macOS. It fetches the new version from the update client, replaces the app
 * when that quits, and starts it again when asked to: but only after all windows have closed.
 */
class SystemUpdater extends EventEmitter {
  private feed: { url: string; headers?: Record<string, string> } | undefined;
  private fetched: string | undefined;
  private appEnds = false;

  constructor() {
    super();
    app.once("quit", () => {
      this.appEnds = true;
      if (this.fetched) renameSync(this.fetched, installedFile());
    });
  }

  setFeedURL(feed: { url: string; headers?: Record<string, string> }): void {
    this.feed = feed;
  }

  checkForUpdates(): void {
    this.fetchUpdate().then(
      () => this.emit("update-downloaded"),
      (error) => this.emit("error", error),
    );
  }

  quitAndInstall(): void {
    this.emit("before-quit-for-update");
    const windows = openWindows.all();
    let open = windows.length;
    if (open === 0) this.restart();
    for (const window of windows) {
      window.once("closed", () => {
        open -= 1;
        if (open === 0) this.restart();
      });
      window.close();
    }
  }

  private restart(): void {
    // Windows that only close because the app exits are too late: the updater ends with the app.
    if (this.appEnds) return;
    app.relaunch({ execPath: installedFile(), args: [] });
    app.quit();
  }

  private async fetchUpdate(): Promise<void> {
    if (!this.feed) throw new Error("The updater has no feed");
    const { url } = await (await fetch(this.feed.url, { headers: this.feed.headers })).json();
    const bytes = await (await fetch(url)).arrayBuffer();
    const file = `${installedFile()}.update`;
    writeFileSync(file, Buffer.from(bytes));
    chmodSync(file, 0o755);
    this.fetched = file;
  }
}

/** The local package, which is one file. */
const installedFile = (): string => process.env.APPIMAGE ?? "";

export const autoUpdater = new SystemUpdater();
