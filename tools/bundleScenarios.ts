import { readdir, readFile, rm, stat } from "node:fs/promises";
import { dirname, join } from "node:path";
import { pathToFileURL } from "node:url";
import { build, type Plugin } from "esbuild";
import { projectRoot } from "../local/build/webBuild";

/** A run that goes on beside this one still reads its own scripts. */
const IN_USE_MS = 2 * 60 * 60_000;
const ENTRY = "tools/scenario.ts";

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
  const outdir = join(projectRoot, "build/scenarios");
  const { metafile } = await build({
    absWorkingDir: projectRoot,
    entryPoints: [ENTRY],
    outdir,
    entryNames: "[name]-[hash]",
    metafile: true,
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
  await dropOldFiles(outdir);
  const player = Object.entries(metafile.outputs).find(([, { entryPoint }]) => entryPoint === ENTRY);
  if (!player) throw new Error(`${ENTRY} was not bundled`);
  return join(projectRoot, player[0]);
}

async function dropOldFiles(folder: string): Promise<void> {
  for (const name of await readdir(folder)) {
    const path = join(folder, name);
    if (Date.now() - (await stat(path)).mtimeMs > IN_USE_MS) await rm(path);
  }
}
