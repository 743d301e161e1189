import type { WorkspaceListEntry, WorkspaceRecord } from "../api/workspacesApi";
import { PERSONAL_WORKSPACE_SLUG } from "../stores/workspaceState";

export const ONBOARDING_PATH = "/workspaces/onboarding";

export function workspacePath(slug: string): string {
  return `/workspaces/${encodeURIComponent(slug)}`;
}

type Workspaces = readonly WorkspaceListEntry[];

const isOwnOrganization = (entry: WorkspaceListEntry) => entry.type === "org" && entry.role === "owner";

/** Its owner has no personal workspace beside it. */
export const ownActiveOrganization = (list: Workspaces) =>
  list.find((entry) => isOwnOrganization(entry) && entry.status === "active");

/** Users who can publish for an organisation do not publish from their personal workspace. */
export function publishableWorkspaces(list: Workspaces): WorkspaceListEntry[] {
  const publishable = list.filter((entry) => entry.canPublish);
  const shared = publishable.filter((entry) => entry.type !== "personal");
  return shared.length > 0 ? shared : publishable;
}

/** With several organisations to choose from, none is taken unasked. */
export function defaultWorkspaceSlug(list: Workspaces): string {
  const [only, another] = publishableWorkspaces(list);
  const entry = only && !another ? only : (list.find(({ type }) => type === "personal") ?? list[0]);
  return entry?.slug ?? PERSONAL_WORKSPACE_SLUG;
}

/**
 * The workspace in effect. An owner who remembers "me" works in their own organisation. A link can have brought a
 * workspace that isn't the user's: then the one counts in which they worked last.
 */
export function resolveWorkspaceSlug(
  stored: string | null,
  list: Workspaces | undefined,
  last: string | null = null,
): string {
  if (!list || list.length === 0) return stored ?? PERSONAL_WORKSPACE_SLUG;
  const own = ownActiveOrganization(list)?.slug;
  if (own && stored === PERSONAL_WORKSPACE_SLUG) return own;
  const listed = [stored, last].find((one) => list.some(({ slug }) => slug === one));
  const slug = listed ?? defaultWorkspaceSlug(list);
  return own && slug === PERSONAL_WORKSPACE_SLUG ? own : slug;
}

export function pickLandingWorkspacePath(
  list: Workspaces,
  lastSlug?: string | null,
  excludedSlugs: readonly string[] = [],
): string | null {
  const open = list.filter(({ slug }) => !excludedSlugs.includes(slug));
  if (open.some((entry) => isOwnOrganization(entry) && entry.status === "pending_setup")) {
    return ONBOARDING_PATH;
  }
  const entry =
    open.find(({ slug }) => slug === lastSlug) ??
    open.find(({ role }) => role === "owner" || role === "admin") ??
    // Whoever works for one organisation belongs there, though nothing has been remembered yet.
    open.find(({ slug }) => slug === defaultWorkspaceSlug(open)) ??
    open[0];
  return entry ? workspacePath(entry.slug) : null;
}

export function activeWorkspaces(list: Workspaces | null | undefined): WorkspaceListEntry[] {
  return (list ?? []).filter(({ status }) => status === "active");
}

export function canPublishAnywhere(list: Workspaces | null | undefined): boolean {
  return activeWorkspaces(list).some(({ type, canPublish }) => type === "org" || canPublish);
}

export function isOrgWorkspace(workspace: WorkspaceRecord | null | undefined): boolean {
  return workspace != null && workspace.type !== "personal" && workspace.organization != null;
}
