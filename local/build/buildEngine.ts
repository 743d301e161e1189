import { join } from "node:path";
import { bundle } from "./desktopBuild";
import { handedOver } from "./handedOver";
import { projectRoot } from "./webBuild";

/** Bundles the engine into one CommonJS file and returns its path, the value for `DESKTOP_ENGINE_MODULE`. */
export async function buildEngine(): Promise<string> {
  if (handedOver.engine) return handedOver.engine;
  const outfile = join(projectRoot, "build/engine/engine.cjs");
  await bundle({
    entryPoints: [join(projectRoot, "local/engine/createEngine.ts")],
    outfile,
    platform: "node",
    format: "cjs",
    target: "node20",
    // Holds a binary and finds it beside itself.
    external: ["@roamhq/wrtc"],
    // The loader looks up each call by name.
    footer: { js: "module.exports = module.exports.createEngine();" },
    logLevel: "warning",
  });
  return outfile;
}
