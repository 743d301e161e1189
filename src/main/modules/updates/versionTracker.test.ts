import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import type { Backup } from "./archiveBackupManager";
import { temporaryFolder } from "./testing/temporaryFolder";
import { VersionTracker } from "./versionTracker";

async function start(userData: string, version: string, backups: Partial<Backup>[] = []) {
  const tracker = new VersionTracker(
    { version, userData },
    { createBackup: async () => `/new/${version}`, getAvailableBackups: async () => backups as Backup[] },
  );
  await tracker.reconcile();
  return tracker;
}

test.each([
  ["4.0.9 4.0.9", "", undefined, null],
  ["4.0.9 4.0.10", "4.0.9", "4.0.9", null],
  ["4.0.4 4.0.5-beta.1", "4.0.4", "4.0.4", null],
  ["1 2 3 4 5", "4 3 2", "4", null],
  ["1 2 3 2", "2 1", "1", "3"],
  ["1 2 3 2 1", "2 1", "2", "3"],
  ["1 2 1", "1", undefined, "2"],
  ["1 2 1 3", "1 1", "1", null],
])("starts as %s leave [%s], the rollback target %s, and %s left", async (starts, previous, target, left) => {
  const folder = temporaryFolder();
  writeFileSync(join(folder, "version-history.json"), "{");
  let tracker: VersionTracker | undefined;
  for (const version of starts.split(" ")) tracker = await start(folder, version);
  const info = await tracker?.handleGetVersionInfo();
  expect(info?.current).toBe(starts.split(" ").at(-1));
  expect(info?.allPrevious.map(({ version }) => version).join(" ")).toBe(previous);
  expect(tracker?.getPreviousVersion()?.version).toBe(target);
  expect(info?.rolledBackFrom).toBe(left);
});

test("the history can be read and replaced, and stays so after a restart", async () => {
  const folder = temporaryFolder();
  await start(folder, "1");
  const tracker = await start(folder, "2");
  expect([tracker.hasUpdateOccurred(), tracker.getCurrentVersion()?.version]).toEqual([true, "2"]);
  const history = tracker.getHistory();
  for (const entry of tracker.getAllPreviousVersions()) entry.downloadUrl = `https://feed/${entry.version}`;
  tracker.updateHistory(history);
  const restarted = await start(folder, "2");
  expect(["1", "2", "3"].map((version) => restarted.getVersionDownloadUrl(version))).toEqual([
    "https://feed/1",
    null,
    null,
  ]);
  restarted.clearHistory();
  expect([restarted.hasUpdateOccurred(), (await start(folder, "2")).getAllPreviousVersions()]).toEqual([
    false,
    [],
  ]);
});

test("a version keeps the backup made before its update, or gets the one that is found", async () => {
  const folder = temporaryFolder();
  await start(folder, "1");
  await (await start(folder, "2")).backUpRunningVersion();
  const info = await (
    await start(folder, "3", [{ version: "1", archivePath: "/found/1" }])
  ).handleGetVersionInfo();
  expect(info.allPrevious.map(({ backupPath }) => backupPath)).toEqual(["/new/2", "/found/1"]);
  expect(info.availableBackups).toEqual([
    { version: "1", path: "/found/1", installedAt: info.allPrevious[1]?.installedAt },
  ]);
});
