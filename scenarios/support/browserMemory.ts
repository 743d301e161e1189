import { readFile } from "node:fs/promises";
import type { Page } from "playwright-core";

/**
 * Mebibytes of all processes of the page's browser, shared memory once. Blobs and decoded frames need not lie in the
 * page's heap.
 */
export async function browserMemoryMib(page: Page): Promise<number> {
  const session = await page.context().browser()?.newBrowserCDPSession();
  const processes = (await session?.send("SystemInfo.getProcessInfo"))?.processInfo ?? [];
  await session?.detach();
  const rollups = await Promise.all(
    processes.map(({ id }) => readFile(`/proc/${id}/smaps_rollup`, "utf8").catch(() => "")),
  );
  const kibibytes = rollups.map((text) => Number(/^Pss:\s+(\d+)/m.exec(text)?.[1] ?? 0));
  return kibibytes.reduce((total, value) => total + value, 0) / 1024;
}
