import { spawnSync } from "node:child_process";
import { createHash } from "node:crypto";
import { existsSync, readFileSync } from "node:fs";
import { mkdir, readdir, readFile, rename, rm, stat, utimes, writeFile } from "node:fs/promises";
import { basename, join, relative } from "node:path";
import { promisify } from "node:util";
import { gzip } from "node:zlib";
import type { InlineConfig, Plugin } from "vite";
import { MEET_PROJECT_NUMBER } from "../hosts/hostProtocol";
import { handedOver } from "./handedOver";

export const projectRoot = join(import.meta.dirname, "../..");
const buildsFolder = join(projectRoot, "build/pages");
const KEPT_BUILDS = 6;
/** A scenario that runs beside others may still be served from a build that is not among the latest. */
const IN_USE_MS = 20 * 60_000;

async function filesBelow(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true });
  return entries
    .filter((entry) => entry.isFile())
    .map((entry) => join(entry.parentPath, entry.name))
    .sort();
}

async function fingerprint(folders: string[], files: string[]): Promise<string> {
  const hash = createHash("sha256");
  const all = [...(await Promise.all(folders.map((folder) => filesBelow(join(projectRoot, folder))))).flat()];
  for (const file of [...all, ...files.map((name) => join(projectRoot, name))]) {
    if (/\.test\.tsx?$/.test(file)) continue;
    // Every scenario starts with this, and over a thousand files `await readFile` takes ten times as long.
    hash.update(relative(projectRoot, file)).update(readFileSync(file));
  }
  for (const [name, value] of Object.entries(process.env).sort()) {
    if (name.startsWith("VITE_") || name === "BUILD_ID") hash.update(`${name}=${value}`);
  }
  return hash.digest("hex").slice(0, 16);
}

/** Loads the bundler only where something has changed: that takes longer than to start all the rest. */
const build = async (config: InlineConfig) => (await import("vite")).build(config);

/** Writes a gzipped copy beside each large kind of file, which the service sends in its place. */
async function precompress(folder: string): Promise<void> {
  const files = (await filesBelow(folder)).filter((file) => /\.(js|css|wasm)$/.test(file));
  await Promise.all(
    files.map(async (file) => writeFile(`${file}.gz`, await promisify(gzip)(await readFile(file)))),
  );
}

async function dropOldBuilds(): Promise<void> {
  const names = await readdir(buildsFolder);
  const dated = await Promise.all(
    // A build that runs beside this one may have removed or renamed the folder meanwhile.
    names.map(async (name) => ({
      name,
      time: (await stat(join(buildsFolder, name)).catch(() => undefined))?.mtimeMs ?? 0,
    })),
  );
  dated.sort((a, b) => b.time - a.time);
  await Promise.all(
    dated
      .slice(KEPT_BUILDS)
      .filter(({ time }) => Date.now() - time > IN_USE_MS)
      .map(({ name }) => rm(join(buildsFolder, name), { recursive: true, force: true })),
  );
}

/** What the pages use of the local service, which plays the vendors, too. */
export const LOCAL_SETTINGS = {
  // Analytics goes through the server that serves the page: the local service shows what would be reported.
  VITE_ANALYTICS_TOKEN: "local",
  VITE_SUPPORT_PAGE_URL: "/support",
  VITE_HELP_CENTRE_REQUEST_URL: "/support/requests/new",
  VITE_SUPPORT_WIDGET_URL: "/support/widget.js",
  VITE_SUPPORT_WIDGET_KEY: "local",
  VITE_MEET_CLOUD_PROJECT_NUMBER: MEET_PROJECT_NUMBER,
  VITE_SCENE_SERVICE_URL: "/local/scenes",
};

/** Builds read the process's environment, so a process builds either for the local service or for a real one. */
export function setDefaults(settings: Record<string, string>): void {
  for (const [name, value] of Object.entries(settings)) process.env[name] ??= value;
}

/**
 * Builds into a folder named after the sources, so that a service that still serves an older build
 * keeps its files, and an unchanged source is built once.
 */
async function buildOnce(
  kind: string,
  folders: string[],
  files: string[],
  run: (outDir: string) => Promise<unknown>,
): Promise<string> {
  const target = join(buildsFolder, `${kind}-${await fingerprint(folders, files)}`);
  if (existsSync(target)) {
    await utimes(target, new Date(), new Date());
    return target;
  }
  await mkdir(buildsFolder, { recursive: true });
  const draft = `${target}.${process.pid}`;
  try {
    await run(draft);
    await precompress(draft);
    // Another process may have built the same meanwhile.
    await rename(draft, target).catch(() => {});
  } finally {
    await rm(draft, { recursive: true, force: true });
  }
  await dropOldBuilds();
  return target;
}

/** Lists the modules in each script, for whoever checks what a page has loaded. */
export const CHUNK_MODULES_FILE = "chunk-modules.json";

const chunkModules: Plugin = {
  name: "chunk-modules",
  generateBundle(_options, bundle) {
    const modules = Object.values(bundle).flatMap((file) =>
      file.type === "chunk" ? [[file.fileName, file.moduleIds.map((id) => relative(projectRoot, id))]] : [],
    );
    this.emitFile({
      type: "asset",
      fileName: CHUNK_MODULES_FILE,
      source: JSON.stringify(Object.fromEntries(modules)),
    });
  },
};

const APPLICATION = ["web", "src/shared"];
/** The pages show the version in `package.json`. */
const CONFIGURATION = ["vite.config.ts", "tools/pageChunks.ts", "package.json", "package-lock.json"];

/** The application's pages, for the local service; returns the folder to serve. */
export async function buildWeb(): Promise<string> {
  setDefaults(LOCAL_SETTINGS);
  if (handedOver.web) return handedOver.web;
  return buildOnce("web", APPLICATION, CONFIGURATION, (outDir) => {
    console.log("Building the pages...");
    return build({
      configFile: join(projectRoot, "vite.config.ts"),
      logLevel: "warn",
      plugins: [chunkModules],
      build: { outDir, emptyOutDir: true },
    });
  });
}

/** Begins with the commit. Open pages would miss a release that only has other settings, or changes without a commit. */
export async function releaseId(): Promise<string> {
  const git = spawnSync("git", ["rev-parse", "--short=9", "HEAD"], { cwd: projectRoot, encoding: "utf8" });
  const content = await fingerprint(APPLICATION, CONFIGURATION);
  return [git.stdout?.trim(), content.slice(0, 8)].filter(Boolean).join("-");
}

/** The application's pages for a real service, with only those settings that the environment has. */
export async function buildRelease(): Promise<{ pages: string; sourceMaps: string }> {
  setDefaults(Object.fromEntries(Object.keys(LOCAL_SETTINGS).map((name) => [name, ""])));
  process.env.BUILD_ID ||= await releaseId();
  const folder = await buildOnce("release", APPLICATION, CONFIGURATION, async (outDir) => {
    const [pages, sourceMaps] = [join(outDir, "pages"), join(outDir, "source-maps")];
    await build({
      configFile: join(projectRoot, "vite.config.ts"),
      logLevel: "warn",
      build: { outDir: pages, emptyOutDir: true, sourcemap: "hidden" },
    });
    await mkdir(sourceMaps);
    const maps = (await filesBelow(pages)).filter((file) => file.endsWith(".map"));
    await Promise.all(maps.map((file) => rename(file, join(sourceMaps, basename(file)))));
  });
  return { pages: join(folder, "pages"), sourceMaps: join(folder, "source-maps") };
}

/** The pages made for scenarios, built apart from the application; each folder with an index.html is one. */
export async function buildScenarioPages(): Promise<string> {
  setDefaults(LOCAL_SETTINGS);
  if (handedOver.scenarios) return handedOver.scenarios;
  const pagesFolder = join(projectRoot, "scenarios/pages");
  return buildOnce("scenarios", ["scenarios/pages", ...APPLICATION], CONFIGURATION, async (outDir) => {
    const names = existsSync(pagesFolder) ? await readdir(pagesFolder) : [];
    const pages = names.filter((name) => existsSync(join(pagesFolder, name, "index.html")));
    await mkdir(outDir, { recursive: true });
    if (pages.length === 0) return;
    await build({
      configFile: join(projectRoot, "vite.config.ts"),
      root: pagesFolder,
      base: "/scenarios/",
      publicDir: false,
      logLevel: "warn",
      build: {
        outDir,
        emptyOutDir: true,
        rollupOptions: {
          input: Object.fromEntries(pages.map((name) => [name, join(pagesFolder, name, "index.html")])),
        },
      },
    });
  });
}
