import { availableParallelism } from "node:os";
import { join } from "node:path";
import { defineConfig } from "vitest/config";
import { TEST_TIMEOUT_MS, WAIT_TIMEOUT_MS } from "./local/testLimits.ts";

/** Vitest keeps what Node has by itself, and newer versions have a `localStorage` in place of the page's. */
const withoutOwnStorage = process.allowedNodeEnvironmentFlags.has("--webstorage") ? ["--no-webstorage"] : [];

/** With newer versions, a file in a shared process gets some packages twice, in one run and not in the next. */
const canShareProcesses = process.versions.node.startsWith("20.");

export default defineConfig({
  test: {
    projects: [
      {
        extends: true,
        test: {
          name: "page",
          include: ["web/**/*.test.{ts,tsx}"],
          // Each file has its globals to itself, but not its process: that and jsdom take longer to start than most
          // files take to run.
          pool: canShareProcesses ? "vmForks" : "forks",
        },
      },
      { extends: true, test: { name: "node", include: ["{src,local,tools}/**/*.test.ts"] } },
    ],
    environment: "node",
    execArgv: withoutOwnStorage,
    // A single worker would run all files of `web/` in one context.
    maxWorkers: Math.max(2, availableParallelism() - 1),
    // Node frees a finished file's context late. A worker that grows to gigabytes also starts programs slowly.
    vmMemoryLimit: "500MB",
    // Under Node the package exports a stub; this runs the real core instead.
    alias: { "@ffmpeg/ffmpeg": join(import.meta.dirname, "local/media/nodeFfmpeg.ts") },
    restoreMocks: true,
    testTimeout: TEST_TIMEOUT_MS,
    hookTimeout: TEST_TIMEOUT_MS,
    expect: { poll: { timeout: WAIT_TIMEOUT_MS } },
    setupFiles: ["tools/optimizeLater.ts", "tools/vitestSetup.ts"],
  },
});
