import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { readAdvancedModeConfig, readAdvancedModeUnlock, writeAdvancedModeConfig } from "./advancedModeFile";

function temporaryFile(): string {
  for (const kind of ["log", "warn"] as const) vi.spyOn(console, kind).mockReturnValue();
  const folder = mkdtempSync(join(tmpdir(), "advanced-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  return join(folder, "advanced-mode.json");
}

test("a pass phrase that an earlier version stored is returned once, and leaves the disk", () => {
  const file = temporaryFile();
  writeFileSync(file, JSON.stringify({ enabled: true, passcode: "open-sesame" }));
  expect(readAdvancedModeConfig(file)).toBe(true);
  expect(readAdvancedModeUnlock(file)).toBe("open-sesame");
  expect(readFileSync(file, "utf8")).not.toContain("open-sesame");
  expect([readAdvancedModeConfig(file), readAdvancedModeUnlock(file)]).toEqual([true, null]);
});

test("keeps the features only while advanced mode is on", () => {
  const file = temporaryFile();
  writeAdvancedModeConfig(file, true, []);
  expect(readAdvancedModeUnlock(file)).toEqual([]);
  writeAdvancedModeConfig(file, false, ["premiere"]);
  expect([readAdvancedModeConfig(file), readAdvancedModeUnlock(file)]).toEqual([false, null]);
  writeFileSync(file, "{");
  expect([readAdvancedModeConfig(file), readAdvancedModeUnlock(file)]).toEqual([false, null]);
});
