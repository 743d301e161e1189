import type { ChildProcess } from "node:child_process";
import { existsSync } from "node:fs";
import { cp, mkdir, rename, rm } from "node:fs/promises";
import { join, win32 } from "node:path";
import { createLogger } from "../core/logging";

const log = createLogger("AdobeHandlers");

interface PluginPlace {
  name: string;
  folder: string;
}

/** Where the editing program looks for plug-ins; undefined where there is no such program. */
export function pluginPlace(platform: NodeJS.Platform, homeFolder: string): PluginPlace | undefined {
  if (platform === "darwin") {
    const folder = join(homeFolder, "Library/Application Support/Adobe/Common/Plug-ins/7.0/MediaCore");
    return { name: "KVOTransmitter.bundle", folder };
  }
  if (platform !== "win32") return undefined;
  const folder = win32.normalize("C:/Program Files/Adobe/Common/Plug-ins/7.0/MediaCore");
  return { name: "KVOTransmitter.prm", folder };
}

interface InstallDeps {
  place: PluginPlace | undefined;
  /** The plug-in that ships with the application. */
  sourceOf(name: string): string;
  /** The copy was refused for lack of rights. */
  requestElevatedCopy(sourcePath: string, destinationPath: string): Promise<ChildProcess | undefined>;
}

/** Installs the plug-in where it is missing. One that is there stays, whatever its version. Never fails. */
export async function moveTransmitterBundle({
  place,
  sourceOf,
  requestElevatedCopy,
}: InstallDeps): Promise<void> {
  if (!place) {
    log.error("Platform not supported for installing the Adobe plugin");
    return;
  }
  const source = sourceOf(place.name);
  const destination = join(place.folder, place.name);
  if (existsSync(destination)) {
    log.info("Plugin already exists at destination:", destination);
    return;
  }
  try {
    if (!existsSync(place.folder)) await mkdir(place.folder, { recursive: true });
  } catch (error) {
    log.error("Error in moveTransmitterBundle:", error);
    return;
  }
  // The application can end at any moment, and whatever lies at the destination counts as installed.
  const unfinished = `${destination}.unfinished`;
  try {
    await rm(unfinished, { recursive: true, force: true });
    // By default a bundle's own links would lead back into the application, and die with its next update.
    await cp(source, unfinished, { recursive: true, verbatimSymlinks: true });
    await rename(unfinished, destination);
    log.info("Plugin copied to:", destination);
  } catch (error) {
    log.error("Error copying plugin:", error);
    const { code } = error as { code?: unknown };
    if (code !== "EACCES" && code !== "EPERM") return;
    log.warn("Administrator privileges required to install Adobe plugin");
    log.warn("Attempting elevated copy...");
    const copying = await requestElevatedCopy(source, destination);
    copying?.once("exit", (exitCode) => {
      if (exitCode) log.warn("User cancelled elevated copy; skipping plugin installation.");
    });
  }
}
