import { spawn } from "node:child_process";
import { mkdirSync, writeFileSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import { shellQuote } from "../../shellQuote";
import { appFolder, firstUserData, mainScript } from "./appFacts";
import { observer } from "./observer";

const registered = new Set<string>();

const SETTINGS = ["DESKTOP_START_URL", "DESKTOP_APP_NAME", "DESKTOP_USER_DATA", "DESKTOP_ENGINE_MODULE"];

/** A link can start the application, which then needs what this start was given. */
function writeStarter(command: string[]): string {
  const settings = SETTINGS.map((name) => `${name}=${shellQuote(process.env[name] ?? "")}`);
  const starter = join(firstUserData, "open-link");
  const line = ["exec", "env", ...settings, ...command.map(shellQuote), '"$@"'].join(" ");
  writeFileSync(starter, `#!/bin/sh\n${line}\n`, { mode: 0o755 });
  return starter;
}

/** Lets the system's browser hand links of the scheme to this application, as freedesktop systems do it. */
export function registerScheme(
  scheme: string,
  program = process.env.APPIMAGE ?? process.execPath,
  args: string[] = [],
): boolean {
  if (!/^[a-z][a-z0-9+.-]*$/.test(scheme)) return false;
  registered.add(scheme);
  if (observer.isScenario || process.platform !== "linux") return true;
  const folder = join(process.env.XDG_DATA_HOME || join(homedir(), ".local/share"), "applications");
  const file = `${scheme}-handler.desktop`;
  try {
    // Electron finds an application by its folder.
    const starter = writeStarter([program, ...args.map((arg) => (arg === appFolder ? mainScript : arg))]);
    // `xdg-open` does not understand quotes where no desktop environment helps it.
    const quoted = /^[\w./-]+$/.test(starter) ? starter : `"${starter.replace(/["`$\\]/g, "\\$&")}"`;
    const entry = [
      ...["[Desktop Entry]", "Type=Application", `Name=${scheme}`, `Exec=${quoted} %u`, "NoDisplay=true"],
      `MimeType=x-scheme-handler/${scheme};`,
    ];
    mkdirSync(folder, { recursive: true });
    writeFileSync(join(folder, file), `${entry.join("\n")}\n`);
  } catch (error) {
    console.warn(`Links of ${scheme}: are not opened here:`, error);
    return false;
  }
  spawn("xdg-mime", ["default", file, `x-scheme-handler/${scheme}`], { stdio: "ignore" })
    .on("error", () => {})
    .unref();
  return true;
}

export function schemeIsRegistered(scheme: string): boolean {
  return registered.has(scheme);
}
