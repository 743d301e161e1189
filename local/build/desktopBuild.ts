import { mkdir, readFile, rename, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { type BuildOptions, build, type Plugin } from "esbuild";
import { projectRoot } from "./webBuild";

interface DesktopBuildOptions {
  /** Where `main.cjs`, `bridge.cjs` and the desktop process's own pages go; below the project, so that packages resolve. */
  outDir?: string;
  /** Replaces the module "electron" in the desktop process, where Electron's runtime is absent. */
  electronForMain?: string;
  /** The same for the bridge script, which runs inside the page. */
  electronForBridge?: string;
  /** For a package. It also makes the update client's own `require("electron")` follow `electronForMain`. */
  bundlesPackages?: boolean;
  plugins?: Plugin[];
}

const PAGES = ["offline.html", "proxySignIn.html"];
export const DESKTOP_FILES = ["main.cjs", "bridge.cjs", ...PAGES];

/** An application that starts at this moment reads either the old file or the new one, never a part. */
async function replaceFile(path: string, contents: Uint8Array): Promise<void> {
  const former = await readFile(path).catch(() => undefined);
  if (former?.equals(contents)) return;
  const draft = `${path}.${process.pid}`;
  await writeFile(draft, contents);
  await rename(draft, path);
}

export async function bundle(options: BuildOptions): Promise<void> {
  const { outputFiles = [] } = await build({ ...options, bundle: true, write: false });
  await mkdir(dirname(options.outfile ?? ""), { recursive: true });
  await Promise.all(outputFiles.map(({ path, contents }) => replaceFile(path, contents)));
}

/** Bundles the desktop process and its bridge script; returns the folder that holds them. */
export async function buildDesktop(options: DesktopBuildOptions = {}): Promise<string> {
  const outDir = options.outDir ?? join(projectRoot, "build/desktop");
  const shared = { format: "cjs", target: "es2023", logLevel: "warning" } as const;
  await Promise.all([
    bundle({
      ...shared,
      entryPoints: [join(projectRoot, "src/main/main.ts")],
      outfile: join(outDir, "main.cjs"),
      platform: "node",
      packages: options.bundlesPackages ? "bundle" : "external",
      external: options.electronForMain ? [] : ["electron"],
      plugins: options.plugins,
      sourcemap: "linked",
      alias: options.electronForMain ? { electron: options.electronForMain } : {},
    }),
    // A sandboxed page can load one CommonJS file and nothing beside it.
    bundle({
      ...shared,
      entryPoints: [join(projectRoot, "src/bridge/bridge.ts")],
      outfile: join(outDir, "bridge.cjs"),
      platform: "browser",
      external: options.electronForBridge ? [] : ["electron"],
      alias: options.electronForBridge ? { electron: options.electronForBridge } : {},
    }),
  ]);
  for (const page of PAGES) {
    await replaceFile(
      join(outDir, page),
      await readFile(join(projectRoot, "src/main/modules/windows", page)),
    );
  }
  return outDir;
}
