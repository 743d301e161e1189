import { existsSync, readFileSync } from "node:fs";
import { homedir, tmpdir } from "node:os";
import { dirname, join } from "node:path";

interface PackageDescription {
  name: string;
  productName?: string;
  version: string;
  devDependencies?: Record<string, string>;
}

/** The file that this process was started with. */
export const mainScript = process.argv[1] ?? "";

function findAppFolder(): string {
  for (let folder = dirname(mainScript); ; folder = dirname(folder)) {
    if (existsSync(join(folder, "package.json"))) return folder;
    if (folder === dirname(folder)) return dirname(mainScript);
  }
}

function readDescription(folder: string): PackageDescription {
  const path = join(folder, "package.json");
  return existsSync(path) ? JSON.parse(readFileSync(path, "utf8")) : { name: "app", version: "0.0.0" };
}

export const appFolder = findAppFolder();
export const description = readDescription(appFolder);
const applicationName = description.productName ?? description.name;

const appData = process.env.XDG_CONFIG_HOME || join(homedir(), ".config");
const chosenFolder = process.argv.find((arg) => arg.startsWith("--user-data-dir="))?.split("=")[1];
/** The browser's profile and the lock stay here, also when the application moves its own files. */
export const firstUserData = chosenFolder || process.env.DESKTOP_USER_DATA || join(appData, applicationName);

export const isPackaged = process.env.DESKTOP_PACKAGED === "1";
export const resourcesFolder = process.env.DESKTOP_RESOURCES || join(dirname(mainScript), "resources");

export const paths: Record<string, string> = {
  // The application makes folders in its home at every start, which have no place in the developer's own.
  home: join(firstUserData, "home"),
  appData,
  userData: firstUserData,
  sessionData: firstUserData,
  temp: tmpdir(),
  exe: process.execPath,
  module: process.execPath,
  logs: join(firstUserData, "logs"),
};

/** Scripts read these to detect their runtime. */
export function describeProcess(): void {
  const electron = description.devDependencies?.electron ?? "45.0.0";
  Object.defineProperty(process, "versions", { value: { ...process.versions, electron } });
  Object.assign(process, { type: "browser", resourcesPath: resourcesFolder, defaultApp: !isPackaged });
}
