import { join } from "node:path";
import { buildDesktop } from "./desktopBuild";
import { handedOver } from "./handedOver";
import { projectRoot } from "./webBuild";

/** One folder for every way to start it here, so that each start finds the running application. */
export const developmentUserData = join(projectRoot, "data/desktop");

/** What an installed application reads from the file that its build writes. */
export const developmentSettings = { DESKTOP_APP_NAME: "Tessavon Quorvane" };

const shellFolder = join(projectRoot, "local/shell");

/** What takes the place of the module "electron". */
export const hostModules = {
  electronForMain: join(shellFolder, "electron.ts"),
  electronForBridge: join(shellFolder, "bridge/electron.ts"),
};

let built = handedOver.desktop === undefined ? undefined : Promise.resolve(handedOver.desktop);

/** Bundles the desktop application to run on Chromium, once for each process; returns the script to start. */
export function buildForHost({ isAnew = false } = {}): Promise<string> {
  if (isAnew) built = undefined;
  built ??= buildDesktop({
    outDir: join(projectRoot, "build/desktop-on-chromium"),
    ...hostModules,
    // Only a packaged build loads the update client, whose own `require("electron")` would start a download.
    bundlesPackages: process.env.DESKTOP_PACKAGED === "1",
  }).then((folder) => join(folder, "main.cjs"));
  return built;
}
