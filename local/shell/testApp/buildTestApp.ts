/*
 * Bundles the test application's main and bridge scripts into one folder, each with its `electron`
 * import replaced by the shell's own module for that side.
 */
import { join } from "node:path";
import { build } from "esbuild";
import { projectRoot } from "../../build/webBuild";

/** A small application that notes what happens to it; returns the script to start. */
export async function buildTestApp(outDir: string): Promise<string> {
  const shell = join(projectRoot, "local/shell");
  const common = { bundle: true, format: "cjs", target: "es2023" } as const;
  await build({
    ...common,
    entryPoints: [join(shell, "testApp/main.ts")],
    outfile: join(outDir, "main.cjs"),
    platform: "node",
    alias: { electron: join(shell, "electron.ts") },
  });
  // The output has to be named `bridge.cjs`, because the main script looks for that name in its
  // own folder.
  await build({
    ...common,
    entryPoints: [join(shell, "testApp/bridge.ts")],
    outfile: join(outDir, "bridge.cjs"),
    alias: { electron: join(shell, "bridge/electron.ts") },
  });
  return join(outDir, "main.cjs");
}
