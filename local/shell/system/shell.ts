/*
 * Hands links and folders to the system's opener as a child process and reports links to the
 * observer. In a scenario no process is started, but a link is still reported.
 */
import { spawn } from "node:child_process";
import { dirname } from "node:path";
import { observer } from "../app/observer";

/** An opener can run for as long as the browser that it has started. */
const FAILS_WITHIN_MS = 3_000;

function openWithSystem(target: string): Promise<void> {
  const program = process.platform === "darwin" ? "open" : "xdg-open";
  return new Promise((resolve, reject) => {
    const child = spawn(program, [target], { detached: true, stdio: "ignore" });
    child.once("error", reject);
    child.once("exit", (code) => {
      // An opener ended by a signal has the code null, which counts as success like 0.
      if (code) reject(new Error(`${program} failed with exit code ${code}`));
      else resolve();
    });
    child.unref();
    // Whichever comes first settles the promise. An opener still running after three seconds
    // counts as a success, and its later exit changes nothing.
    setTimeout(resolve, FAILS_WITHIN_MS).unref();
  });
}

export const shell = {
  showItemInFolder(path: string): void {
    if (!observer.isScenario) void openWithSystem(dirname(path)).catch(() => {});
  },
  async openExternal(url: string): Promise<void> {
    observer.report({ event: "openedExternally", url });
    if (observer.isScenario) return;
    try {
      await openWithSystem(url);
    } catch (error) {
      observer.report({ event: "linkRefused", url });
      throw error;
    }
  },
};
