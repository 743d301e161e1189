import { existsSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { type BrowserWindow, app as electronApp } from "electron";
import { focusMainWindow as focusWindow } from "./focusMainWindow";
import { createLogger } from "./logging";
import { withoutSecrets } from "./withoutSecrets";

const log = createLogger("SingleInstance");
const WATCH_PERIOD_MS = 500;

/** The part of Electron's `app` that this module uses. */
interface InstanceApp {
  requestSingleInstanceLock(): boolean;
  on(event: "second-instance", listener: (event: unknown, argv: string[]) => void): unknown;
  getPath(name: "userData"): string;
  quit(): void;
}

interface SingleInstanceOptions {
  handleDeepLink(url: string, options: { createWindow: () => BrowserWindow }): void;
  createWindow: () => BrowserWindow;
  scheme: string;
  app?: InstanceApp;
  platform?: NodeJS.Platform;
  focusMainWindow?: () => void;
  argv?: readonly string[];
}

export type SingleInstance = { hasLock: false } | { hasLock: true; dispose(): void };

/** The first argument that is a link of this application. */
export function findProtocolUrl(args: readonly unknown[], scheme?: string): string | undefined {
  return args.find(
    (arg): arg is string =>
      typeof arg === "string" &&
      arg.includes("://") &&
      (!scheme || arg.startsWith(`${scheme}://`) || arg.toLowerCase().includes("tessavon")),
  );
}

/** One copy runs for each user: a later one hands over its link and quits. */
export function initializeSingleInstance(options: SingleInstanceOptions): SingleInstance {
  const { handleDeepLink, createWindow, scheme, argv = process.argv } = options;
  const { app = electronApp, platform = process.platform, focusMainWindow = focusWindow } = options;
  const linkFile = join(app.getPath("userData"), "protocol-url.tmp");

  log.info("Requesting single instance lock");
  if (!app.requestSingleInstanceLock()) {
    log.warn("Another instance already running");
    // Only Windows copies read the file; elsewhere a sign-in code would stay on the disk for good.
    if (platform === "win32") persistLink(findProtocolUrl(argv, scheme), linkFile);
    app.quit();
    return { hasLock: false };
  }

  app.on("second-instance", (_event, commandLine) => {
    log.info("Second instance detected, command line:", commandLine.map(withoutSecrets));
    const url = findProtocolUrl(commandLine, scheme);
    if (url) {
      log.info("Protocol URL found in command line:", withoutSecrets(url));
      handleDeepLink(url, { createWindow });
    }
    focusMainWindow();
  });

  if (platform !== "win32") return { hasLock: true, dispose: () => {} };
  log.info("Starting protocol watcher:", linkFile);
  const timer = setInterval(() => {
    try {
      if (!existsSync(linkFile)) return;
      const url = readFileSync(linkFile, "utf8").trim();
      // Before the link is handled: a slow handling must not make the next tick read it again.
      rmSync(linkFile);
      if (!url) return;
      log.info("Protocol URL received from watcher:", withoutSecrets(url));
      handleDeepLink(url, { createWindow });
      focusMainWindow();
    } catch (error) {
      log.error("Failed to process protocol watcher file:", error);
    }
  }, WATCH_PERIOD_MS);
  return { hasLock: true, dispose: () => clearInterval(timer) };
}

function persistLink(url: string | undefined, file: string): void {
  if (!url) return;
  try {
    writeFileSync(file, url);
    log.info("Protocol URL persisted for primary instance");
  } catch (error) {
    log.error("Failed to persist protocol URL:", error);
  }
}
