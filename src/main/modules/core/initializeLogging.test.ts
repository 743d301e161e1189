import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, readFileSync, rmSync, statSync, truncateSync, writeFileSync } from "node:fs";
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

function openNew(name: string): string {
  const path = join(userData, name);
  writeFileSync(path, "");
  return path;
}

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

test("a full log becomes the former one, and a new one begins", async () => {
  truncateSync(openNew(Files.MAIN_LOG), 11 * 2 ** 20);
  await install(userData);
  console.warn("after it");
  await vi.waitFor(() => expect(readFileSync(join(userData, Files.MAIN_LOG), "utf8")).toContain("after it"));
  expect(statSync(join(userData, Files.FORMER_LOG)).size).toBeGreaterThan(10 * 2 ** 20);
});

test("warns once when the log file can't be written", async () => {
  const { warn, error } = console;
  await install(join(userData, "missing"));
  await vi.waitFor(() => expect(warn).toHaveBeenCalledOnce());
  console.error("still heard");
  expect(error).toHaveBeenLastCalledWith("still heard");
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect(warn).toHaveBeenCalledOnce();
});

test("ignores output that nobody reads any more, instead of logging each failed line again", async () => {
  const script = `
    import { initializeLogging } from ${JSON.stringify(join(import.meta.dirname, "initializeLogging.ts"))};
    initializeLogging({ isPackaged: false, userData: "" });
    let exceptions = 0;
    process.on("uncaughtException", () => (exceptions += 1));
    process.once("message", () => {
      for (const line of [1, 2, 3]) console.error(line);
      setTimeout(() => process.send({ exceptions }, () => process.exit()), 50);
    });
    process.send("ready");`;
  // One pipe for both outputs, whose reader ends after the first line.
  const child = spawn(
    "sh",
    [
      "-c",
      '"$0" "$@" 2>&1 | head -n 1',
      process.execPath,
      "--import",
      "tsx",
      "--input-type=module",
      "-e",
      script,
    ],
    {
      stdio: ["ignore", "ignore", "ignore", "ipc"],
    },
  );
  await once(child, "message");
  child.send("log");
  expect((await once(child, "message"))[0]).toEqual({ exceptions: 0 });
});
