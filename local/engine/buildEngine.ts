import path from "node:path";
import { fileURLToPath } from "node:url";
import { build } from "esbuild";

const folder = path.dirname(fileURLToPath(import.meta.url));

/** Bundles the engine into one CommonJS file and answers its path, the value for `DESKTOP_ENGINE_MODULE`. */
export async function buildEngine(outDir = path.join(folder, "../../build/engine")): Promise<string> {
  const outfile = path.join(outDir, "engine.cjs");
  await build({
    entryPoints: [path.join(folder, "engine.ts")],
    outfile,
    bundle: true,
    platform: "node",
    format: "cjs",
    target: "node20",
    // Holds a binary and finds it beside itself.
    external: ["@roamhq/wrtc"],
    logLevel: "warning",
  });
  return outfile;
}
