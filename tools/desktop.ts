import { spawn } from "node:child_process";
import { existsSync } from "node:fs";
import { createRequire } from "node:module";
import { dirname, join } from "node:path";
import { buildEngine } from "../local/build/buildEngine";
import { buildForHost, developmentSettings, developmentUserData } from "../local/build/buildForHost";
import { buildDesktop } from "../local/build/desktopBuild";
import { projectRoot } from "../local/build/webBuild";
import { runInstalledDesktop } from "./installedDesktop";

/** Electron's own runtime where it is installed. Asking the package for it would start a download. */
function findElectron(): string | undefined {
  if (process.env.ELECTRON) return process.env.ELECTRON;
  const packageFolder = dirname(createRequire(import.meta.url).resolve("electron/package.json"));
  const names = { darwin: "Electron.app/Contents/MacOS/Electron", win32: "electron.exe" };
  const name = names[process.platform as keyof typeof names] ?? "electron";
  return [join(packageFolder, "dist", name)].find(existsSync);
}

const startUrl = process.env.DESKTOP_START_URL || `http://localhost:${process.env.PORT || 4400}`;
const links = process.argv.slice(2);
if (links[0] === "installed") await runInstalledDesktop(startUrl);

const electron = findElectron();
// Electron finds its script, and the application's version, by the project's package description.
const [program, script] = electron
  ? [electron, (await buildDesktop()) && projectRoot]
  : [process.execPath, await buildForHost()];
const child = spawn(program, [script, ...links], {
  stdio: "inherit",
  env: {
    DESKTOP_START_URL: startUrl,
    DESKTOP_ENGINE_MODULE: await buildEngine(),
    DESKTOP_USER_DATA: developmentUserData,
    ...developmentSettings,
    ...process.env,
  },
});
// Ctrl+C reaches both; the application then quits in its own order.
for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) {
  process.on(signal, () => signal !== "SIGINT" && child.kill(signal));
}
child.on("exit", (code, signal) => process.exit(code ?? (signal ? 1 : 0)));
