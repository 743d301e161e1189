/*
 * Checks with real key presses that closing the window goes through the application. The test
 * starts a virtual X display, serves a page with a known title, launches the test application with
 * a visible window and sends Ctrl+W through xdotool. The first press must be recorded and leave
 * the page alive; later presses must end the process with exit code 0.
 */
import { execFile, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtemp, rm } from "node:fs/promises";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Readable } from "node:stream";
import { promisify } from "node:util";
import { expect, onTestFinished, test, vi } from "vitest";
import { launchDesktop } from "./launchDesktop";
import { buildTestApp } from "./testApp/buildTestApp";

declare const bridge: { invoke(route: string): Promise<unknown> };

async function openDisplay(): Promise<string> {
  // Xvfb picks a free display itself and writes its number to descriptor 3, the fourth entry of
  // `stdio`. An output of 99 and a line break becomes `:99`.
  const server = spawn("Xvfb", ["-displayfd", "3", "-nolisten", "tcp"], {
    stdio: ["ignore", "ignore", "ignore", "pipe"],
  });
  onTestFinished(() => void server.kill());
  const [number] = await once(server.stdio[3] as Readable, "data");
  return `:${String(number).trim()}`;
}

async function servePage(): Promise<string> {
  const server = createServer((_request, response) => {
    response.setHeader("content-type", "text/html");
    response.end("<title>Close test</title>");
  }).listen(0);
  // Port 0 lets the system choose a free port, which is known only after "listening".
  onTestFinished(() => void server.close());
  await once(server, "listening");
  return `http://localhost:${(server.address() as AddressInfo).port}/`;
}

test("the application is asked when a person closes the window itself", async () => {
  const folder = await mkdtemp(join(tmpdir(), "shell-test-"));
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  const env = { DISPLAY: await openDisplay() };
  const desktop = await launchDesktop({
    mainScript: await buildTestApp(folder),
    startUrl: await servePage(),
    headless: false,
    env,
  });
  onTestFinished(() => desktop.stop());
  const xdotool = (...args: string[]) =>
    promisify(execFile)("xdotool", args, { env: { ...process.env, ...env } });
  // Fails when any window goes away while it searches, as those of a starting browser do.
  const focusWindow = () => xdotool("search", "--name", "^Close test$", "windowfocus", "--sync");
  const pressKeys = () => xdotool("key", "ctrl+w");

  await vi.waitFor(focusWindow, { interval: 100 });
  // Once: the application refuses the first time only.
  await pressKeys();
  // Attach only now: an attached client also handles the browser's dialogs.
  const page = await desktop.page();
  // The exact match shows that one request to close was recorded and nothing else; that the page
  // answers at all shows that it is still open.
  expect(await page.evaluate(() => bridge.invoke("seen"))).toEqual(["close"]);
  await page.context().browser()?.close();
  await vi.waitFor(
    async () => {
      // Each round presses the keys again. Once the window is gone xdotool fails, which is ignored
      // so that the exit code decides; it is null while the process runs.
      await focusWindow()
        .then(pressKeys)
        .catch(() => {});
      expect(desktop.process.exitCode).toBe(0);
    },
    { interval: 500 },
  );
});
