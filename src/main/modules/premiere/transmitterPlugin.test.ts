import { EventEmitter } from "node:events";
import { existsSync } from "node:fs";
import { mkdir, mkdtemp, readdir, readFile, readlink, rm, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { requestElevatedCopy, type StartDetached } from "./elevatedCopy";
import { moveTransmitterBundle, pluginPlace } from "./transmitterPlugin";

let folder: string;

beforeEach(async () => {
  for (const method of ["log", "warn", "error"] as const) vi.spyOn(console, method).mockReturnValue();
  folder = await mkdtemp(join(tmpdir(), "plug-in-"));
  await mkdir(join(folder, "shipped.bundle/Contents"), { recursive: true });
  await writeFile(join(folder, "shipped.bundle/Contents/code"), "new");
  await symlink("code", join(folder, "shipped.bundle/Contents/current"));
});
afterEach(() => rm(folder, { recursive: true, force: true }));

test("the plug-in is copied once, whole, over what an interrupted copy left", async () => {
  const place = pluginPlace("darwin", folder);
  if (!place) throw new Error("no place for it");
  const installed = join(place.folder, place.name);
  await mkdir(`${installed}.unfinished/old`, { recursive: true });
  const requestElevated = vi.fn();
  const install = () =>
    moveTransmitterBundle({
      place,
      sourceOf: () => join(folder, "shipped.bundle"),
      requestElevatedCopy: requestElevated,
    });
  await install();
  expect(await readdir(place.folder)).toEqual([place.name]);
  expect(await readdir(installed)).toEqual(["Contents"]);
  expect(await readlink(join(installed, "Contents/current"))).toBe("code");

  await writeFile(join(installed, "Contents/code"), "kept");
  await install();
  expect(await readFile(join(installed, "Contents/code"), "utf8")).toBe("kept");
  expect(requestElevated).not.toHaveBeenCalled();
});

test("the elevated copy survives odd paths, and its scripts go away once Windows no longer asks", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  const started: string[] = [];
  const start: StartDetached = (program, argument) => {
    started.push(program, argument);
    return new EventEmitter() as ReturnType<StartDetached>;
  };
  const deps = { platform: "win32", temporaryFolder: folder, start } as const;
  await requestElevatedCopy("C:\\Users\\Zoë\\100%sure\\p.prm", "C:\\Plug-ins\\p.prm", deps);
  const scriptPath = started[1]?.slice(1, -1) ?? "";
  const script = await readFile(scriptPath, "utf16le");
  const batchPath = /ShellExecute "([^"]+)", "", "", "runas", 1/.exec(script)?.[1] ?? "";
  expect(started[0]).toBe("wscript.exe");
  expect(script.startsWith("\ufeff")).toBe(true);
  expect(await readFile(batchPath, "utf8")).toContain(
    'copy /Y "C:\\Users\\Zoë\\100%%sure\\p.prm" "C:\\Plug-ins\\p.prm"',
  );
  vi.advanceTimersByTime(120_000);
  expect(existsSync(batchPath)).toBe(true);
  vi.advanceTimersByTime(30_000);
  vi.useRealTimers();
  await expect.poll(() => existsSync(scriptPath)).toBe(false);
});
