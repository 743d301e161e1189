import { mkdir, readdir, readFile, rm } from "node:fs/promises";
import { dirname, join } from "node:path";
import { pathToFileURL } from "node:url";
import { build, type Plugin } from "esbuild";
import { projectRoot } from "../local/build/webBuild";

const bundlesFolder = join(projectRoot, "build/scenarios");
/** Longer than any run takes. */
const IN_USE_MS = 2 * 60 * 60_000;

/** In a bundle, modules still find the files that lie beside their sources. */
const ownPlaces: Plugin = {
  name: "own-places",
  setup({ onLoad }) {
    onLoad({ filter: /\.ts$/ }, async ({ path }) => {
      const places = { dirname: dirname(path), filename: path, url: pathToFileURL(path).href };
      const source = await readFile(path, "utf8");
      const contents = source.replace(/\bimport\.meta\.(dirname|filename|url)\b/g, (_all, place) =>
        JSON.stringify(places[place as keyof typeof places]),
      );
      return { contents, loader: "ts" };
    });
  },
};

/**
 * Bundles what plays scenarios; returns the script, which takes the name of one. From the sources each would spend
 * seconds on compiling them.
 */
export async function bundleScenarios(): Promise<string> {
  await dropOldBundles();
  // A folder of its own: another run may still read its scripts.
  const outdir = join(bundlesFolder, String(Date.now()));
  await build({
    entryPoints: [join(projectRoot, "tools/scenario.ts")],
    outdir,
    outExtension: { ".js": ".mjs" },
    bundle: true,
    splitting: true,
    platform: "node",
    format: "esm",
    target: "node20",
    packages: "external",
    sourcemap: "linked",
    logLevel: "warning",
    plugins: [ownPlaces],
  });
  return join(outdir, "scenario.mjs");
}

async function dropOldBundles(): Promise<void> {
  await mkdir(bundlesFolder, { recursive: true });
  const names = await readdir(bundlesFolder);
  const old = names.filter((name) => !(Date.now() - Number(name) < IN_USE_MS));
  await Promise.all(old.map((name) => rm(join(bundlesFolder, name), { recursive: true, force: true })));
}
