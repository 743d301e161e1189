import { expect, test } from "vitest";
import type { WorkspaceRecord } from "../api/workspacesApi";
import { PORTAL_CAPABILITIES, portalAccess } from "./orgAccess";

function record(role: string, capabilities?: WorkspaceRecord["capabilities"]): WorkspaceRecord {
  const organization = { id: "o1", name: "Acme", slug: "acme", status: "active" };
  return { type: "org", slug: "acme", organization, membership: { role }, capabilities };
}

type Access = [capabilities: number, hasManagementRole: boolean];

test.each<[rule: string, workspace: WorkspaceRecord, access: Access]>([
  ["an admin by role", record("admin"), [18, true]],
  ["a member by role", record("member"), [0, false]],
  ["an owner whom the service grants nothing", record("owner", { portal: [] }), [0, false]],
  [
    "an auditor by portal role",
    record("member", { canManage: false, portal: ["audit:read"], roles: ["security_auditor"] }),
    [1, true],
  ],
])("%s", (_rule, workspace, expected) => {
  const { can, hasManagementRole } = portalAccess(workspace);
  expect([PORTAL_CAPABILITIES.filter(can).length, hasManagementRole]).toEqual(expected);
});
