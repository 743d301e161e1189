import { join } from "node:path";
import { app } from "electron";

/** The folder with the package description, the sources and, in development, `assets` and `plugins`. */
export const ROOT_DIR = app.getAppPath();

/** A file that ships with the application. */
export function getFilePath(containerName: string, fileName: string): string {
  return join(app.isPackaged ? process.resourcesPath : ROOT_DIR, containerName, fileName);
}

/** The bridge script and the pages of its own lie beside the bundled desktop process. */
export const BRIDGE_SCRIPT = join(__dirname, "bridge.cjs");
export const OFFLINE_PAGE = join(__dirname, "offline.html");
export const PROXY_PAGE = join(__dirname, "proxySignIn.html");

/** Keeps an unlock of the advanced mode across restarts. */
export const advancedModeFile = (): string => join(app.getPath("userData"), "advanced-mode.json");
