import { join } from "node:path";
import { buildDesktop } from "../../tools/desktopBuild";
import { projectRoot } from "../../tools/webBuild";

const shellFolder = join(projectRoot, "local/shell");
let built: Promise<string> | undefined;

/** Bundles the desktop application to run on Chromium; answers the script to start. */
export function buildForHost(): Promise<string> {
  built ??= buildDesktop({
    outDir: join(projectRoot, "build/desktop-on-chromium"),
    electronForMain: join(shellFolder, "electron.ts"),
    electronForBridge: join(shellFolder, "bridge/electron.ts"),
  }).then((folder) => join(folder, "main.cjs"));
  return built;
}
