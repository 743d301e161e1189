import { execFile } from "node:child_process";
import { copyFile, mkdir, mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";
import type { Plugin } from "esbuild";
import type { UpdateSettings } from "../../src/main/modules/updates/updateFeed";
import { updaterCacheName } from "../../src/main/modules/updates/updaterCache";
import { shellQuote } from "../shellQuote";
import { buildEngine } from "./buildEngine";
import { developmentSettings, hostModules } from "./buildForHost";
import { buildDesktop, DESKTOP_FILES } from "./desktopBuild";
import { projectRoot } from "./webBuild";

/**
 * Which rules the package follows: how it updates, what its menu has and when it quits. On "linux" the update
 * client takes it for an AppImage, and replaces and restarts it with no code of ours.
 */
export type PackageSystem = "linux" | "mac";

interface LocalPackageOptions {
  version: string;
  system?: PackageSystem;
  /** The local service: the app's start URL, its feed and the receiver of its crash reports. */
  origin: string;
  /** False leaves `updateEnv` out. */
  hasFeed?: boolean;
}

/** Only the macOS menu has the update items, so every package has that one. */
const MAC_FILES = {
  linux: /[\\/]menuBuilder\.ts$/,
  mac: /[\\/](menuBuilder|src[\\/]main[\\/]main|autoUpdateHandlers)\.ts$|electron-updater[\\/]out[\\/]main\.js$/,
};

const macRules = (system: PackageSystem): Plugin => ({
  name: "mac-rules",
  setup(build) {
    build.onLoad({ filter: MAC_FILES[system] }, async ({ path }) => ({
      contents: (await readFile(path, "utf8")).replaceAll("process.platform", '"darwin"'),
      loader: path.endsWith(".ts") ? "ts" : "js",
    }));
  },
});

const built = new Map<PackageSystem, Promise<string>>();

function buildApp(system: PackageSystem): Promise<string> {
  const known = built.get(system);
  if (known) return known;
  const folder = buildDesktop({
    ...hostModules,
    outDir: join(projectRoot, `build/desktop-installed-${system}`),
    bundlesPackages: true,
    plugins: [macRules(system)],
  });
  built.set(system, folder);
  return folder;
}

/** Plays the runtime of an AppImage, with the variables that the update client sets and reads for one. */
function launcher(version: string): string {
  return `#!/bin/sh
set -e
[ -z "$APPIMAGE_EXIT_AFTER_INSTALL" ] || exit 0
# The update client starts the new version while the old one still holds the single-instance lock.
if [ -n "$APPIMAGE_SILENT_INSTALL" ]; then
  while grep -qs '^State:[^Z]*$' "/proc/$APPIMAGE_PID/status"; do sleep 0.1; done
  unset APPIMAGE_SILENT_INSTALL
fi
export APPIMAGE="$(realpath "$0")" APPIMAGE_PID=$$
home="$(dirname "$APPIMAGE")"
app="$home/unpacked/"${shellQuote(version)}
mkdir -p "$app"
tail -n +$(($(grep -anm1 '^# archive$' "$APPIMAGE" | cut -d: -f1) + 1)) "$APPIMAGE" | tar -x -C "$app"
# The engine's and the crash reporter's libraries are the project's own.
ln -sfn ${shellQuote(join(projectRoot, "node_modules"))} "$app/node_modules"
export DESKTOP_PACKAGED=1 DESKTOP_ENGINE_MODULE="$app/engine.cjs" XDG_CACHE_HOME="$home/cache"
export DESKTOP_USER_DATA="\${DESKTOP_USER_DATA:-$home/user-data}"
exec ${shellQuote(process.execPath)} "$app/main.cjs" "$@"
# archive
`;
}

/** One executable file that unpacks itself and runs the desktop process as a packaged build, on Chromium. */
export async function buildLocalPackage({
  version,
  system = "linux",
  origin,
  hasFeed = true,
}: LocalPackageOptions): Promise<Buffer> {
  const [bundled, engine] = await Promise.all([buildApp(system), buildEngine()]);
  const updates: UpdateSettings = { updateEnv: hasFeed ? "dev" : undefined, updateBaseUrls: { dev: origin } };
  const written = {
    "package.json": JSON.stringify({ name: "tessavon-quorvane", version }),
    "app-config.json": JSON.stringify({
      ...developmentSettings,
      ...updates,
      DESKTOP_START_URL: origin,
      DESKTOP_SENTRY_DSN: `${origin.replace("://", "://local@")}/1`,
    }),
    "resources/app-update.yml": `updaterCacheDirName: ${updaterCacheName(developmentSettings.DESKTOP_APP_NAME)}\n`,
  };

  const stage = await mkdtemp(join(tmpdir(), "package-"));
  try {
    await mkdir(join(stage, "resources"));
    await Promise.all([
      ...DESKTOP_FILES.map((name) => copyFile(join(bundled, name), join(stage, name))),
      copyFile(engine, join(stage, "engine.cjs")),
      ...Object.entries(written).map(([name, text]) => writeFile(join(stage, name), text)),
    ]);
    const options = { encoding: "buffer", maxBuffer: Number.POSITIVE_INFINITY } as const;
    const { stdout: archive } = await promisify(execFile)("tar", ["-c", "-C", stage, "."], options);
    return Buffer.concat([Buffer.from(launcher(version)), archive]);
  } finally {
    await rm(stage, { recursive: true, force: true });
  }
}

/** Returns the file to start. Its name has no version, so that the update client replaces it in place. */
export async function installLocalPackage(folder: string, options: LocalPackageOptions): Promise<string> {
  const file = join(folder, "Quorvane.AppImage");
  await mkdir(folder, { recursive: true });
  await writeFile(file, await buildLocalPackage(options), { mode: 0o755 });
  return file;
}
