import { type ChildProcess, spawn } from "node:child_process";
import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { join, win32 } from "node:path";
import { createLogger } from "../core/logging";

const log = createLogger("AdobeHandlers");

/** Windows opens them only once the question for administrator rights is answered, and withdraws it after two minutes. */
const SCRIPTS_KEPT_MS = 150_000;
const SECOND_WINDOW_MS = 500;

/** Starts a program that outlives this one. */
export type StartDetached = (program: string, argument: string) => ChildProcess;

/** Arguments go as they are: both programs have rules of their own about quotes. */
export const startDetached: StartDetached = (program, argument) => {
  const child = spawn(program, [argument], {
    detached: true,
    stdio: "ignore",
    windowsVerbatimArguments: true,
  });
  child.unref();
  return child;
};

/** Between quotes only the percent sign keeps a meaning for the command interpreter. */
const quoted = (path: string): string => `"${path.replaceAll("%", "%%")}"`;

export function copyScript(sourcePath: string, destinationPath: string): string {
  const folder = quoted(win32.dirname(destinationPath));
  return [
    "@echo off",
    // The paths below are written in UTF-8.
    "chcp 65001 >nul",
    "echo Installing Adobe Premiere Pro plugin...",
    "echo.",
    `if not exist ${folder} mkdir ${folder}`,
    `copy /Y ${quoted(sourcePath)} ${quoted(destinationPath)}`,
    "set RESULT=%ERRORLEVEL%",
    "echo.",
    'if not "%RESULT%"=="0" goto failed',
    "echo Plugin installed successfully!",
    `echo Location: ${destinationPath.replaceAll("%", "%%")}`,
    "exit /b 0",
    ":failed",
    "echo Failed to install plugin. Error code: %RESULT%",
    "exit /b %RESULT%",
    "",
  ].join("\r\n");
}

export function elevationScript(batchPath: string): string {
  return [
    'Set shellApplication = CreateObject("Shell.Application")',
    `shellApplication.ShellExecute "${batchPath}", "", "", "runas", 1`,
    "",
  ].join("\r\n");
}

interface ElevationDeps {
  platform: NodeJS.Platform;
  temporaryFolder: string;
  start: StartDetached;
}

/** Lets Windows ask the user for administrator rights, and copies with them. Returns the process that does. Never fails. */
export async function requestElevatedCopy(
  sourcePath: string,
  destinationPath: string,
  { platform, temporaryFolder, start }: ElevationDeps,
): Promise<ChildProcess | undefined> {
  if (platform !== "win32") {
    log.error("Elevated copy only supported on Windows");
    return undefined;
  }
  log.info("Requesting administrator privileges for plugin installation...");
  const fallBack = (error: unknown): undefined => {
    log.error("Error requesting elevated permissions:", error);
    openExplorerFallback(sourcePath, destinationPath, start);
  };
  try {
    // A new folder of our own: nobody else can have put another script in its place.
    const folder = await mkdtemp(join(temporaryFolder, "tessavon-"));
    const batchPath = join(folder, "tessavon-copy.bat");
    const scriptPath = join(folder, "tessavon-plugin-install.vbs");
    await writeFile(batchPath, copyScript(sourcePath, destinationPath), { flag: "wx" });
    // The script host reads letters outside the system's code page only in this encoding.
    await writeFile(scriptPath, `\ufeff${elevationScript(batchPath)}`, { encoding: "utf16le", flag: "wx" });
    setTimeout(() => void rm(folder, { recursive: true, force: true }).catch(() => {}), SCRIPTS_KEPT_MS);
    const child = start("wscript.exe", `"${scriptPath}"`);
    child.once("error", fallBack);
    log.info("UAC permission dialog should appear now...");
    return child;
  } catch (error) {
    return fallBack(error);
  }
}

/** Shows both folders, so that the user can copy the plug-in. */
function openExplorerFallback(sourcePath: string, destinationPath: string, start: StartDetached): void {
  const folder = win32.dirname(destinationPath);
  const giveUp = (error: unknown): void => {
    log.error("Error opening Explorer windows:", error);
    log.warn(`Please manually copy ${sourcePath} to ${folder} as Administrator`);
  };
  const open = (argument: string): void => {
    try {
      start("explorer.exe", argument).once("error", giveUp);
    } catch (error) {
      giveUp(error);
    }
  };
  log.info("Opening Explorer for manual plugin installation...");
  open(`/select,"${sourcePath}"`);
  setTimeout(() => open(`"${folder}"`), SECOND_WINDOW_MS);
  log.info("Explorer windows opened. Please copy the selected file to the Adobe plugin folder.");
  log.info("You will need to provide administrator permission when copying.");
}
