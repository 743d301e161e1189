import { stat } from "node:fs/promises";
import { dirname, join } from "node:path";
import type { FSWatcher } from "vite";
import { buildEngine } from "../local/build/buildEngine";
import { buildForHost } from "../local/build/buildForHost";
import { DESKTOP_FILES } from "../local/build/desktopBuild";
import { projectRoot } from "../local/build/webBuild";
import { type Desktop, type DesktopOptions, launchDesktop } from "../local/shell/launchDesktop";

const SOURCES = ["src", "local/shell", "local/engine"].map((folder) => join(projectRoot, folder));
/** An editor may save several files at once. */
const SETTLE_MS = 100;

/** The times of the built files, which a build only writes when they differ. */
async function build(): Promise<string> {
  const [script, engine] = await Promise.all([buildForHost({ isAnew: true }), buildEngine()]);
  const files = [engine, ...DESKTOP_FILES.map((name) => join(dirname(script), name))];
  return (await Promise.all(files.map(async (file) => (await stat(file)).mtimeMs))).join();
}

/** Opens the desktop application, and starts it again whenever a saved change has altered it. */
export async function openDesktopWindow(
  options: DesktopOptions,
  watcher: FSWatcher,
  onClosed: (exitCode: number | null) => void,
): Promise<{ stop(): Promise<void> }> {
  let current = await build();
  let desktop: Desktop | undefined;
  let isWanted = true;
  async function open(): Promise<void> {
    const opened = await launchDesktop(options);
    desktop = opened;
    void opened.exited.then((exitCode) => {
      if (desktop !== opened) return;
      isWanted = false;
      onClosed(exitCode);
    });
  }
  async function stop(): Promise<void> {
    const last = desktop;
    desktop = undefined;
    await last?.stop();
  }
  async function update(): Promise<void> {
    const built = await build();
    if (built === current || !isWanted) return;
    current = built;
    console.log("The desktop application has changed and starts again.");
    await stop();
    await open();
  }

  await open();
  let timer: NodeJS.Timeout | undefined;
  let updating = Promise.resolve();
  watcher.add(SOURCES).on("all", (_event, path) => {
    if (!SOURCES.some((folder) => path.startsWith(folder))) return;
    clearTimeout(timer);
    timer = setTimeout(() => {
      updating = updating.then(update).catch((error) => {
        // The compiler has printed its errors, and the application runs on.
        if (!("errors" in error)) console.error(error.message);
      });
    }, SETTLE_MS);
  });
  return {
    async stop() {
      isWanted = false;
      clearTimeout(timer);
      await updating;
      await stop();
    },
  };
}
