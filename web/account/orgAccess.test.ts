import { expect, test } from "vitest";
import type { WorkspaceRecord } from "../api/workspacesApi";
import { resolveOrgAccess } from "./orgAccess";

function record(role: string, more: Partial<WorkspaceRecord> = {}, status = "active"): WorkspaceRecord {
  const organization = { id: "o1", name: "Acme", slug: "acme", status };
  return { type: "org", slug: "acme", organization, membership: { role }, ...more };
}

type Access = [state: string, canManage: boolean, capabilities: number, hasManagementRole: boolean];

test.each<[rule: string, workspace: WorkspaceRecord | undefined, access: Access]>([
  ["no record yet", undefined, ["loading", false, 0, false]],
  ["a personal workspace", record("owner", { organization: null }), ["none", false, 0, false]],
  ["an owner in setup", record("owner", {}, "pending_setup"), ["pending_setup", false, 0, false]],
  ["a member in setup", record("member", {}, "pending_setup"), ["ok", false, 0, false]],
  ["an admin by role", record("admin"), ["ok", true, 18, true]],
  [
    "an owner whom the service grants nothing",
    record("owner", { capabilities: { portal: [] } }),
    ["ok", true, 0, false],
  ],
  [
    "an auditor by portal role",
    record("member", {
      capabilities: { canManage: false, portal: ["audit:read"], roles: ["security_auditor"] },
    }),
    ["ok", false, 1, true],
  ],
])("%s", (_rule, workspace, expected) => {
  const { state, canManage, capabilities, hasManagementRole } = resolveOrgAccess(workspace, false);
  expect([state, canManage, capabilities.size, hasManagementRole]).toEqual(expected);
});
