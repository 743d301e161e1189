import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { Files } from "./constants";

const kinds = ["log", "info", "warn", "error"] as const;
let userData: string;

beforeEach(() => {
  userData = mkdtempSync(join(tmpdir(), "log-"));
  for (const kind of kinds) vi.spyOn(console, kind).mockReturnValue();
  vi.resetModules();
});
afterEach(() => rmSync(userData, { recursive: true, force: true }));

async function install(folder: string): Promise<void> {
  const { initializeLogging } = await import("./initializeLogging");
  initializeLogging({ isPackaged: true, userData: folder });
}

test("an installed application also writes its console to the log file", async () => {
  await install(userData);
  console.warn("slow", new TypeError("no"));
  const lines = () => readFileSync(join(userData, Files.MAIN_LOG), "utf8");
  await vi.waitFor(() => expect(lines()).toMatch(/^\[\S+Z\] \[WARN\] slow TypeError: no$/m));
});

test("a log file that cannot be written is worth one warning", async () => {
  const { warn, error } = console;
  await install(join(userData, "missing"));
  await vi.waitFor(() => expect(warn).toHaveBeenCalledOnce());
  console.error("still heard");
  expect(error).toHaveBeenLastCalledWith("still heard");
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect(warn).toHaveBeenCalledOnce();
});
