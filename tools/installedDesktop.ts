/*
 * Reads the newest version from a feed's manifest, installs that package and runs the app, while
 * numbers typed in the terminal act as its menu. One variable holds the running app, and a restart
 * replaces it, so that later choices reach the new one. When the terminal's input closes, the loop
 * ends, then the app, then this process.
 */
import { join } from "node:path";
import { createInterface } from "node:readline";
import { developmentSettings } from "../local/build/buildForHost";
import { installLocalPackage } from "../local/build/localPackage";
import { projectRoot } from "../local/build/webBuild";
import { launchDesktop } from "../local/shell/launchDesktop";

const MENU_ITEMS = [
  "Check for Updates...",
  "Rollback to Previous Version...",
  "Automatic Background Updates",
];
/**
 * One past the last menu item, here "4"; text, because it is compared with the typed line.
 */
const RESTART = String(MENU_ITEMS.length + 1);

async function latestVersion(origin: string): Promise<string | undefined> {
  // A failed or timed-out request counts as empty text, which gives undefined like a manifest
  // without a version line.
  const manifest = await fetch(`${origin}/platforms/latest/win/latest.yml`, {
    signal: AbortSignal.timeout(30_000),
  })
    .then((response) => response.text())
    .catch(() => "");
  return /^version: (.+)$/m.exec(manifest)?.[1];
}

/** Installs the feed's latest version under `data/` and starts it. The terminal stands in for its menu bar. */
export async function runInstalledDesktop(origin: string): Promise<never> {
  const version = process.platform === "linux" && (await latestVersion(origin));
  if (!version) {
    console.error(`This needs Linux, and the feed of "npm start" at ${origin}.`);
    process.exit(1);
  }
  const folder = join(projectRoot, "data/installed");
  const installedFile = await installLocalPackage(folder, { version, origin });
  async function launch() {
    const userDataDir = join(folder, "user-data");
    const launched = await launchDesktop({ startUrl: origin, installedFile, userDataDir, forPerson: true });
    launched.on("checkboxToggled", ({ label, checked }) =>
      console.log(`  ${label}: ${checked ? "on" : "off"}`),
    );
    return launched;
  }
  let desktop = await launch();

  console.log(
    `\n  Version ${version} is installed and running. Publish the next at ${origin}/local/updates\n`,
  );
  for (const [index, label] of [...MENU_ITEMS, "Quit and start again"].entries()) {
    console.log(`  ${index + 1}  ${label}`);
  }
  console.log("\n  Type a number and Enter. Ctrl+C ends the app.\n");

  const terminal = createInterface({ input: process.stdin });
  // Closing the input ends the loop below, so the app is still stopped before the exit.
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) process.on(signal, () => terminal.close());
  for await (const line of terminal) {
    // "2" picks index 1, the rollback. An empty line gives index -1 and a word NaN: no label, so
    // nothing happens.
    const label = MENU_ITEMS[Number(line) - 1];
    if (label) {
      desktop.gesture({ gesture: "chooseMenuItem", labels: [developmentSettings.DESKTOP_APP_NAME, label] });
    } else if (line.trim() === RESTART) {
      // Both runs use the same user data folder, so the old one ends first.
      await desktop.stop();
      desktop = await launch();
    }
  }
  await desktop.stop();
  process.exit(0);
}
