import { join } from "node:path";
import { defineConfig } from "vitest/config";

export default defineConfig({
  test: {
    include: ["{src,web,local,tools}/**/*.test.{ts,tsx}"],
    environment: "node",
    // Under Node the package exports a stub; this runs the real core instead.
    alias: { "@ffmpeg/ffmpeg": join(import.meta.dirname, "local/media/nodeFfmpeg.ts") },
    restoreMocks: true,
    // Beside other work a machine takes seconds for what usually takes a moment.
    testTimeout: 60_000,
    hookTimeout: 60_000,
    expect: { poll: { timeout: 15_000 } },
    setupFiles: "tools/vitestSetup.ts",
  },
});
