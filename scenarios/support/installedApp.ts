import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { developmentSettings } from "../../local/build/buildForHost";
import { installLocalPackage, type PackageSystem } from "../../local/build/localPackage";
import type { UpdateFailureEntry } from "../../src/main/modules/updates/updateFailureLogger";
import { PATIENCE_MS, until } from "./expect";
import type { Desktop, Harness } from "./harness";

/** Loaded into the desktop process: on SIGUSR2, every pending timeout of 30 seconds or more fires at once. */
const SKIP_LONG_TIMEOUTS = `
const { setTimeout: set, clearTimeout: clear } = globalThis;
const long = new Map();
globalThis.setTimeout = Object.assign((run, ms, ...values) => {
  const timer = set(run, ms, ...values);
  if (ms >= 30000) long.set(timer, () => run(...values));
  return timer;
}, set);
globalThis.clearTimeout = (timer) => { long.delete(timer); clear(timer); };
process.on("SIGUSR2", () => { for (const [timer, run] of [...long]) { clearTimeout(timer); run(); } });
`;

interface InstallOptions {
  version: string;
  system?: PackageSystem;
  hasFeed?: boolean;
  automaticBackground?: boolean;
  env?: Record<string, string>;
}

/** Installs a packaged build of the desktop app, which can replace and restart itself. */
export async function installApp(harness: Harness, options: InstallOptions) {
  const { version, system, hasFeed, automaticBackground } = options;
  const [folder, userDataDir] = await Promise.all([harness.temporaryFolder(), harness.temporaryFolder()]);
  const installedFile = await installLocalPackage(folder, {
    version,
    system,
    hasFeed,
    origin: harness.origin,
  });
  const preload = join(folder, "skipLongTimeouts.cjs");
  await writeFile(preload, SKIP_LONG_TIMEOUTS);
  if (automaticBackground) {
    await writeFile(join(userDataDir, "update-preferences.json"), JSON.stringify({ automaticBackground }));
  }
  const env = { ...options.env, NODE_OPTIONS: `--require ${JSON.stringify(preload)}` };
  const readUserFile = (name: string) => readFile(join(userDataDir, name), "utf8").catch(() => "");
  let desktop: Desktop;

  async function page(): Promise<Page> {
    const opened = await desktop.page();
    opened.setDefaultTimeout(PATIENCE_MS);
    harness.watch(opened);
    return opened;
  }

  return {
    installedFile,
    get desktop() {
      return desktop;
    },
    async start(): Promise<Page> {
      desktop = await harness.desktop({ installedFile, userDataDir, headless: true, env });
      return page();
    },
    /** Returns the page of the process that `action` restarts the app into. */
    async restartedBy(action: () => Promise<unknown>): Promise<Page> {
      let hasRestarted = false;
      void desktop.next("windowOpened").then(() => {
        hasRestarted = true;
      });
      await action();
      await until("the app restarts", () => hasRestarted);
      return page();
    },
    /** The desktop process checks by itself soon after its start, which must not surprise a later step. */
    firstCheckDone: () =>
      until("the first update check", async () => {
        const log = await readUserFile("main-process.log");
        return log.slice(log.lastIndexOf("File logging enabled")).includes("First update check done");
      }),
    chooseMenuItem: (label: string) =>
      desktop.gesture({ gesture: "chooseMenuItem", labels: [developmentSettings.DESKTOP_APP_NAME, label] }),
    /** Only for the process that `start` started. */
    skipLongTimeouts: () => desktop.process.kill("SIGUSR2"),
    failures: async (): Promise<UpdateFailureEntry[]> =>
      JSON.parse((await readUserFile("update-errors.json")) || "[]"),
  };
}

export type InstalledApp = Awaited<ReturnType<typeof installApp>>;

export const runningVersion = (page: Page) => page.evaluate(() => window.desktopAPI?.appVersion);
