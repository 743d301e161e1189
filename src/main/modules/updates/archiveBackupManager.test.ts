import { execFileSync } from "node:child_process";
import { mkdirSync, readdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { afterEach, expect, test, vi } from "vitest";
import { ArchiveBackupManager } from "./archiveBackupManager";
import { temporaryFolder } from "./testing/temporaryFolder";

function setUp(platform: NodeJS.Platform) {
  const home = temporaryFolder();
  const exePath = join(home, "my.apps/Tessavon Quorvane.app/Contents/MacOS/main");
  mkdirSync(dirname(exePath), { recursive: true });
  writeFileSync(exePath, "program");
  return { home, backups: new ArchiveBackupManager({ home, exePath, platform }) };
}

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllEnvs();
});

test("archives the bundle under its own name, and keeps only the newest backup", async () => {
  const { backups } = setUp("darwin");
  vi.setSystemTime("2026-12-20T00:00:00.000Z");
  await backups.createBackup("4.0.3");
  vi.setSystemTime("2026-12-21T18:12:43.123Z");
  const archive = (await backups.createBackup("4.0.4")) ?? "";

  const stem = "tessavon-quorvane-4.0.4-2026-12-21T18-12-43-123Z";
  expect(readdirSync(dirname(archive))).toEqual([`${stem}.json`, `${stem}.tar.gz`]);
  const packed = execFileSync("tar", ["-xzOf", archive, "Tessavon Quorvane.app/Contents/MacOS/main"]);
  expect(String(packed)).toBe("program");
  expect(await backups.getAvailableBackups()).toMatchObject([{ version: "4.0.4", originalSize: 7 }]);
});

test("a tar that fails halfway leaves the former backup as the only one", async () => {
  const { home, backups } = setUp("darwin");
  await backups.createBackup("4.0.3");
  writeFileSync(join(home, "tar"), '#!/bin/sh\necho part > "$2"; exit 2', { mode: 0o755 });
  vi.stubEnv("PATH", home);
  expect(await backups.createBackup("4.0.4")).toBeNull();
  expect(await backups.getAvailableBackups()).toMatchObject([{ version: "4.0.3" }]);
});

test("Windows has no backups", async () => {
  expect(await setUp("win32").backups.createBackup("4.0.4")).toBeNull();
});
