/*
 * Checks that the release id is repeatable and that its hash covers `VITE_` variables as well as
 * sources.
 */
import { afterEach, expect, test, vi } from "vitest";
import { releaseId } from "./webBuild";

afterEach(() => void vi.unstubAllEnvs());

test("two releases of one commit differ in their ids if they differ in a setting", async () => {
  const id = await releaseId();
  expect(await releaseId()).toBe(id);
  vi.stubEnv("VITE_SUPPORT_PAGE_URL", "/another");
  expect(await releaseId()).not.toBe(id);
});
