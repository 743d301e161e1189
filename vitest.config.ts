import { defineConfig } from "vitest/config";

export default defineConfig({
  test: {
    include: ["{src,web,local,tools}/**/*.test.{ts,tsx}"],
    environment: "node",
    restoreMocks: true,
    // Beside other work a machine takes seconds for what usually takes a moment.
    testTimeout: 20_000,
  },
});
