import type { WorkspaceListEntry } from "../api/workspacesApi";
import { PERSONAL_WORKSPACE_SLUG } from "../stores/workspaceState";
import { activeWorkspaces, ownActiveOrganization } from "./workspaceSelection";

const PERSONAL_ENTRY: WorkspaceListEntry = {
  slug: PERSONAL_WORKSPACE_SLUG,
  type: "personal",
  label: "Personal",
  role: null,
  status: "active",
  canPublish: false,
  landing: "dashboard",
};

type Workspaces = readonly WorkspaceListEntry[];

/** The active workspaces. The owner of one has no personal one beside it: choosing that leads back to it. */
export function switcherEntries(list: Workspaces = []): WorkspaceListEntry[] {
  const active = activeWorkspaces(list);
  return ownActiveOrganization(list) ? active.filter(({ type }) => type !== "personal") : active;
}

/**
 * Nobody has chosen a workspace yet, and there is an organisation to choose. That counts also for a single one: whoever has
 * just founded it still works in the personal workspace on pages opened before.
 */
export const isChoiceMissing = (entries: Workspaces, chosenSlug: string | null): boolean =>
  !entries.some(({ slug }) => slug === chosenSlug) && entries.some(({ type }) => type === "org");

/** The portal has a personal dashboard for everybody, also where the service lists no such workspace. */
export function withPersonalWorkspace(list: Workspaces = []): Workspaces {
  return list.length === 0 || list.some(({ type }) => type === "personal") ? list : [PERSONAL_ENTRY, ...list];
}

/** People know their personal workspace by their own first name. */
export function workspaceLabel(
  entry: Pick<WorkspaceListEntry, "type" | "label">,
  userName: string | undefined,
): string {
  const firstName = userName?.trim().split(/\s+/)[0];
  return (entry.type === "personal" && firstName) || entry.label;
}
