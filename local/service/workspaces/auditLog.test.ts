import { strFromU8, unzipSync } from "fflate";
import { expect, it, onTestFinished, vi } from "vitest";
import type { JsonTables } from "../core/jsonTables";
import type { Person } from "../people/people";
import { openAuditLog } from "./auditLog";
import type { Workspace } from "./workspaces";

it("exports one workspace's last twelve months, with cells that a spreadsheet won't run", () => {
  const entries: unknown[] = [];
  const table = { set: (_id: string, entry: unknown) => entries.push(entry), values: () => entries };
  const log = openAuditLog({ table: () => table } as unknown as JsonTables);
  const [ours, theirs] = [{ id: "ours" }, { id: "theirs" }] as [Workspace, Workspace];
  const ada = { email: "ada@example.com" } as Person;
  onTestFinished(() => void vi.useRealTimers());

  vi.setSystemTime("2024-03-01T00:00:00Z");
  log.add(ours, ada, "too old");
  vi.setSystemTime("2025-03-05T00:00:00Z");
  log.add(theirs, ada, "not ours");
  log.add(ours, ada, "renamed", '=HYPERLINK("x", "y")');

  expect(Object.values(unzipSync(log.archive(ours))).map((file) => strFromU8(file))).toEqual([
    `time,actor,action,detail\r\n2025-03-05T00:00:00.000Z,ada@example.com,renamed,"'=HYPERLINK(""x"", ""y"")"\r\n`,
  ]);
});
