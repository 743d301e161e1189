import { spawn } from "node:child_process";
import { mkdirSync, writeFileSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import { mainScript } from "./appFacts";
import { observer } from "./observer";

const registered = new Set<string>();

const quote = (argument: string): string => `"${argument.replace(/["`$\\]/g, "\\$&").replace(/%/g, "%%")}"`;

/** Lets the system's browser hand links of the scheme to this application, as freedesktop systems do it. */
export function registerScheme(scheme: string, program = process.execPath, args: string[] = []): boolean {
  if (!/^[a-z][a-z0-9+.-]*$/.test(scheme)) return false;
  registered.add(scheme);
  // A scenario must leave the settings of the person at this machine alone.
  if (observer.isPresent || process.platform !== "linux") return true;
  const folder = join(process.env.XDG_DATA_HOME || join(homedir(), ".local/share"), "applications");
  const file = `${scheme}-handler.desktop`;
  // "." stands for this application, which Electron finds by its folder.
  const command = [program, ...args.map((arg) => (arg === "." ? mainScript : arg))].map(quote).join(" ");
  const entry = [
    "[Desktop Entry]",
    "Type=Application",
    `Name=${scheme}`,
    `Exec=${command} %u`,
    "NoDisplay=true",
  ];
  try {
    mkdirSync(folder, { recursive: true });
    writeFileSync(join(folder, file), `${[...entry, `MimeType=x-scheme-handler/${scheme};`].join("\n")}\n`);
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
