import { copyFile, mkdir } from "node:fs/promises";
import { join } from "node:path";
import { build } from "esbuild";
import { projectRoot } from "./webBuild";

interface DesktopBuildOptions {
  /** Where `main.cjs`, `bridge.cjs` and the offline page go; below the project, so that packages resolve. */
  outDir?: string;
  /** Replaces the module "electron" in the desktop process, where Electron's runtime is absent. */
  electronForMain?: string;
  /** The same for the bridge script, which runs inside the page. */
  electronForBridge?: string;
}

/** Bundles the desktop process and its bridge script; answers the folder that holds them. */
export async function buildDesktop(options: DesktopBuildOptions = {}): Promise<string> {
  const outDir = options.outDir ?? join(projectRoot, "build/desktop");
  await mkdir(outDir, { recursive: true });
  const shared = { bundle: true, format: "cjs", target: "es2023", logLevel: "warning" } as const;
  await Promise.all([
    build({
      ...shared,
      entryPoints: [join(projectRoot, "src/main/main.ts")],
      outfile: join(outDir, "main.cjs"),
      platform: "node",
      packages: "external",
      sourcemap: "linked",
      alias: options.electronForMain ? { electron: options.electronForMain } : {},
    }),
    // A sandboxed page can load one CommonJS file and nothing beside it.
    build({
      ...shared,
      entryPoints: [join(projectRoot, "src/bridge/bridge.ts")],
      outfile: join(outDir, "bridge.cjs"),
      platform: "browser",
      external: options.electronForBridge ? [] : ["electron"],
      alias: options.electronForBridge ? { electron: options.electronForBridge } : {},
    }),
    copyFile(join(projectRoot, "src/main/modules/windows/offline.html"), join(outDir, "offline.html")),
  ]);
  return outDir;
}
