import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "./testing/temporaryFolder";
import { UpdateRecords } from "./updateRecords";

test("a pending update is known at the next start only", () => {
  const folder = temporaryFolder();
  new UpdateRecords(folder).setPendingUpdate("4.0.5");
  expect(new UpdateRecords(folder).pendingUpdateVersion).toBe("4.0.5");
  expect(new UpdateRecords(folder).pendingUpdateVersion).toBeNull();
});

test("preferences start from the default when unreadable, and keep unknown keys", () => {
  const folder = temporaryFolder();
  const file = join(folder, "update-preferences.json");
  writeFileSync(file, "{");
  expect(new UpdateRecords(folder).getUpdatePreferences()).toEqual({ automaticBackground: false });
  writeFileSync(file, `{"channel":"beta"}`);
  new UpdateRecords(folder).setUpdatePreferences({ automaticBackground: true });
  expect(JSON.parse(readFileSync(file, "utf8"))).toEqual({ automaticBackground: true, channel: "beta" });
});
