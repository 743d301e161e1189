import { resolveOrgAccess } from "../account/orgAccess";
import { ONBOARDING_PATH, ownActiveOrganization, workspacePath } from "../account/workspaceSelection";
import type { WorkspaceListEntry, WorkspaceRecord } from "../api/workspacesApi";
import { PERSONAL_WORKSPACE_SLUG } from "../stores/workspaceState";
import type { PortalContext } from "./common/portalContext";
import { visibleTabs } from "./portalTabs";

export interface PortalRequest {
  slug: string;
  /** The path segment after the slug. */
  tab: string | undefined;
  bounced: readonly string[];
  workspaces: readonly WorkspaceListEntry[] | "loading";
  workspace: WorkspaceRecord | "loading" | "refused" | "failed";
}

export type PortalView =
  | { kind: "loading" | "error" }
  /** On to another workspace; this one is not picked again. */
  | { kind: "bounce" }
  | { kind: "redirect"; to: string }
  | { kind: "page"; context: PortalContext };

/** Decides what a portal URL shows to this user. The order of the rules matters. */
export function decidePortalView({ slug, tab, bounced, workspaces, workspace }: PortalRequest): PortalView {
  if (slug === PERSONAL_WORKSPACE_SLUG) {
    if (workspaces === "loading") return { kind: "loading" };
    const owned = ownActiveOrganization(workspaces);
    // An organisation that bounced would send its owner straight back here.
    if (owned && !bounced.includes(owned.slug)) return { kind: "redirect", to: workspacePath(owned.slug) };
  }
  if (workspace === "loading") return { kind: "loading" };
  if (workspace === "refused") return { kind: "bounce" };
  if (workspace === "failed") return { kind: "error" };

  const access = resolveOrgAccess(workspace, false);
  if (workspace.type !== "personal" && access.state === "none") return { kind: "bounce" };
  if (access.state === "pending_setup") return { kind: "redirect", to: ONBOARDING_PATH };

  if (!access.hasManagementRole) {
    if (tab) return { kind: "redirect", to: workspacePath(slug) };
    const context = { slug, workspace, hasManagementRole: false, canManage: false, can: () => false };
    return { kind: "page", context };
  }
  if (!visibleTabs(access.can).some(({ segment }) => segment === tab)) {
    return { kind: "redirect", to: `${workspacePath(slug)}/overview` };
  }
  const { canManage, can } = access;
  return { kind: "page", context: { slug, workspace, hasManagementRole: true, canManage, can } };
}
