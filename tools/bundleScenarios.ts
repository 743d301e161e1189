import { readFile, rm } from "node:fs/promises";
import { dirname, join } from "node:path";
import { pathToFileURL } from "node:url";
import { build, type Plugin } from "esbuild";
import { projectRoot } from "../local/build/webBuild";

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
  await rm(outdir, { recursive: true, force: true });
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
