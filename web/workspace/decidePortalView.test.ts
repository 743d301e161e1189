import { expect, it } from "vitest";
import type { WorkspaceListEntry, WorkspaceRecord } from "../api/workspacesApi";
import { decidePortalView, type PortalRequest } from "./decidePortalView";

const org = (
  role: string,
  capabilities?: WorkspaceRecord["capabilities"],
  status = "active",
): WorkspaceRecord => ({
  type: "org",
  slug: "kiln",
  organization: { id: "org_kiln", name: "Kiln", slug: "kiln", status },
  membership: { role },
  capabilities,
});
const personal = { slug: "me", workspace: { type: "personal", slug: "me", organization: null } } as const;
const owned: WorkspaceListEntry[] = [
  { slug: "kiln", type: "org", label: "Kiln", role: "owner", status: "active", canPublish: true },
];
const usageOnly = { portal: ["usage:read"], roles: ["security_auditor"] };

function outcome(request: Partial<PortalRequest>): string {
  const view = decidePortalView({
    slug: "kiln",
    tab: undefined,
    bounced: [],
    workspaces: [],
    workspace: org("owner"),
    ...request,
  });
  if (view.kind === "page") return view.context.can("usage:read") ? "portal" : "dashboard";
  return view.kind === "redirect" ? view.to : view.kind;
}

it.each<[rule: string, request: Partial<PortalRequest>, expected: string]>([
  ["a manager lands on the Overview", {}, "/workspaces/kiln/overview"],
  ["a granted tab opens", { tab: "usage", workspace: org("member", usageOnly) }, "portal"],
  [
    "a tab without its capability does not",
    { tab: "members", workspace: org("member", usageOnly) },
    "/workspaces/kiln/overview",
  ],
  ["a plain member has no tabs", { tab: "overview", workspace: org("member") }, "/workspaces/kiln"],
  [
    "capabilities count for nothing without a role",
    { workspace: org("member", { ...usageOnly, roles: [] }) },
    "dashboard",
  ],
  [
    "an owner sets the organisation up first",
    { workspace: org("owner", null, "pending_setup") },
    "/workspaces/onboarding",
  ],
  [
    "members don't wait for the organisation to be set up",
    { workspace: org("member", null, "pending_setup") },
    "dashboard",
  ],
  ["a refused workspace leads on", { workspace: "refused" }, "bounce"],
  [
    "a workspace without an organisation leads on",
    { workspace: { ...org("owner"), organization: null } },
    "bounce",
  ],
  ["any other failure can be retried", { workspace: "failed" }, "error"],
  ["the personal workspace waits for the list", { ...personal, workspaces: "loading" }, "loading"],
  ["an owner has no personal workspace", { ...personal, workspaces: owned }, "/workspaces/kiln"],
  [
    "an owner has a personal workspace once the organisation has bounced",
    { ...personal, workspaces: owned, bounced: ["kiln"] },
    "dashboard",
  ],
])("%s", (_rule, request, expected) => expect(outcome(request)).toBe(expected));
