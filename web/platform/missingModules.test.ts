// @vitest-environment jsdom
import { expect, test, vi } from "vitest";
import { loadExpendable, onMissingModule, reportMissingModule } from "./missingModules";

/** Fails as the page's module loader does. */
async function importMissing(): Promise<never> {
  await Promise.resolve();
  const payload = new TypeError("Failed to fetch dynamically imported module");
  window.dispatchEvent(Object.assign(new Event("vite:preloadError"), { payload }));
  throw payload;
}

test("reports a blocked module or worker only if the page can't do without it", async () => {
  const listener = vi.fn();
  onMissingModule(listener, new AbortController().signal);
  const settled = () => new Promise((resolve) => setTimeout(resolve, 5));

  await expect(loadExpendable(importMissing)).rejects.toThrow("Failed to fetch");
  await settled();
  expect(listener).not.toHaveBeenCalled();

  await importMissing().catch(() => {});
  await settled();
  expect(listener).toHaveBeenCalledOnce();

  reportMissingModule();
  await settled();
  expect(listener).toHaveBeenCalledTimes(2);
});
