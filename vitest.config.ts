import { defineConfig } from "vitest/config";

export default defineConfig({
  test: {
    include: ["{src,web,local,tools}/**/*.test.{ts,tsx}"],
    environment: "node",
    restoreMocks: true,
  },
});
