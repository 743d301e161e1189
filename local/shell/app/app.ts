import { spawn } from "node:child_process";
import { EventEmitter } from "node:events";
import { browser } from "../browser/browser";
import { NativeImage } from "../system/nativeImage";
import { powerMonitor } from "../system/powerMonitor";
import { openWindows } from "../window/openWindows";
import { appFolder, describeProcess, description, firstUserData, isPackaged, paths } from "./appFacts";
import { InstanceLock } from "./instanceLock";
import { observer } from "./observer";
import { createEvent, mayGoOn } from "./preventable";
import { registerScheme, schemeIsRegistered } from "./registerScheme";

interface RelaunchOptions {
  args?: string[];
  execPath?: string;
}

const lock = new InstanceLock(firstUserData);

class App extends EventEmitter {
  readonly isPackaged = isPackaged;
  readonly commandLine = {
    appendSwitch: (name: string, value?: string) => browser.setSwitch(name, value),
  };
  name = description.productName ?? description.name;
  private state: "starting" | "ready" | "exiting" = "starting";
  private handOver: Promise<void> | undefined;
  private relaunchOptions: RelaunchOptions | undefined;
  private readonly whenStarted = new Promise<void>((resolve) => {
    // The application's own start code runs to its end first, as it does before Electron is ready.
    setImmediate(() => {
      if (this.state !== "starting") return;
      this.state = "ready";
      this.emit("ready");
      resolve();
    });
  });

  isReady(): boolean {
    return this.state === "ready";
  }

  whenReady(): Promise<void> {
    return this.whenStarted;
  }

  getName(): string {
    return this.name;
  }

  setName(name: string): void {
    this.name = name;
  }

  getVersion(): string {
    return process.env.DESKTOP_VERSION || description.version;
  }

  getAppPath(): string {
    return appFolder;
  }

  getPath(name: string): string {
    const path = paths[name];
    if (path === undefined) throw new Error(`Failed to get '${name}' path`);
    return path;
  }

  setPath(name: string, path: string): void {
    paths[name] = path;
  }

  setAppUserModelId(): void {}

  async getFileIcon(): Promise<NativeImage> {
    return new NativeImage();
  }

  setAsDefaultProtocolClient(scheme: string, program?: string, args?: string[]): boolean {
    return registerScheme(scheme, program, args);
  }

  isDefaultProtocolClient(scheme: string): boolean {
    return schemeIsRegistered(scheme);
  }

  requestSingleInstanceLock(): boolean {
    const start = { argv: process.argv, workingDirectory: process.cwd() };
    if (!lock.isHeld) {
      this.handOver ??= lock.handOver(start);
      return false;
    }
    lock.listen(({ argv, workingDirectory }) => {
      void this.whenStarted.then(() => this.emit("second-instance", createEvent(), argv, workingDirectory));
    });
    return true;
  }

  quit(): void {
    if (this.state === "exiting" || !mayGoOn(this, "before-quit")) return;
    for (const window of openWindows.all()) if (!window.mayClose()) return;
    if (mayGoOn(this, "will-quit")) this.exit(0);
  }

  exit(exitCode = 0): void {
    if (this.state === "exiting") return;
    this.state = "exiting";
    this.emit("quit", createEvent(), exitCode);
    void this.end(exitCode);
  }

  relaunch(options: RelaunchOptions = {}): void {
    this.relaunchOptions = options;
  }

  private async end(exitCode: number): Promise<void> {
    await Promise.all([browser.close(), this.handOver]).catch((error) => console.error(error));
    lock.release();
    if (this.relaunchOptions) {
      const { execPath = process.execPath, args = process.argv.slice(1) } = this.relaunchOptions;
      spawn(execPath, [...process.execArgv, ...args], { detached: true, stdio: "inherit" }).unref();
    }
    await observer.finish();
    process.exit(exitCode);
  }
}

export const app = new App();

describeProcess();
process.on("exit", () => lock.release());
// Before the browser starts: a signal that ends this process at once would leave it to itself.
for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) {
  process.on(signal, () => {
    // So a system that shuts down ends its programs.
    powerMonitor.emit("shutdown", createEvent());
    app.quit();
  });
}
if (lock.isHeld) browser.startEarly();

observer.onLost(() => app.exit(1));

openWindows.onLastClosed(() => {
  if (app.listenerCount("window-all-closed") > 0) app.emit("window-all-closed");
  else app.quit();
});
browser.onEnd(() => {
  const windows = openWindows.all();
  for (const window of windows) window.destroy();
  if (windows.length === 0) app.exit(1);
});
