import { strToU8, zipSync } from "fflate";
import type { JsonTables } from "../core/jsonTables";
import { newId } from "../core/secrets";
import type { Person } from "../people/people";
import type { Workspace } from "./workspaces";

const COVERED_MS = 365 * 24 * 60 * 60 * 1000;
const COLUMNS = ["time", "actor", "action", "detail"] as const;

type AuditEntry = Record<(typeof COLUMNS)[number] | "workspaceId", string>;

export function openAuditLog(tables: JsonTables) {
  const table = tables.table<AuditEntry>("audit-log");
  return {
    add({ id: workspaceId }: Workspace, { email: actor }: Person, action: string, detail = "") {
      table.set(newId("audit"), { workspaceId, time: new Date().toISOString(), actor, action, detail });
    },

    /** A zip archive with one CSV file: the last twelve months, oldest first. */
    archive({ id }: Workspace): Buffer {
      const rows = table
        .values()
        .filter(({ workspaceId, time }) => workspaceId === id && Date.now() - Date.parse(time) < COVERED_MS)
        .map((entry) => COLUMNS.map((column) => csvCell(entry[column])));
      const csv = [COLUMNS, ...rows].map((cells) => `${cells.join(",")}\r\n`).join("");
      return Buffer.from(zipSync({ "audit-log.csv": strToU8(csv) }));
    },
  };
}

export type AuditLog = ReturnType<typeof openAuditLog>;

/** An entry's detail for a set of changed fields. */
export const describeChange = (change: object) =>
  Object.entries(change)
    .map(([field, value]) => `${field}=${value}`)
    .join("; ");

/** Users choose these texts, and a spreadsheet would run one that starts like a formula. */
function csvCell(text: string): string {
  const inert = /^[=+\-@\t\r]/.test(text) ? `'${text}` : text;
  return /[",\r\n]/.test(inert) ? `"${inert.replaceAll('"', '""')}"` : inert;
}
