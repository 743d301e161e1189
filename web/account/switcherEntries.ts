import type { WorkspaceListEntry } from "../api/types";
import { PERSONAL_WORKSPACE_SLUG } from "../stores/workspaceState";
import { activeWorkspaces } from "./workspaceSelection";

const PERSONAL_ENTRY: WorkspaceListEntry = {
  slug: PERSONAL_WORKSPACE_SLUG,
  type: "personal",
  label: "Personal",
  role: null,
  status: "active",
  canPublish: false,
  landing: "dashboard",
};

/** The workspaces to choose from. The owner of an active organisation has no personal one beside it. */
export function switcherEntries(list: readonly WorkspaceListEntry[] | undefined): WorkspaceListEntry[] {
  if (!list || list.length === 0) return [];
  const isOwner = list.some(
    ({ type, role, status }) => type === "org" && role === "owner" && status === "active",
  );
  const hasPersonal = list.some(({ type }) => type === "personal");
  if (isOwner) return activeWorkspaces(list.filter(({ type }) => type !== "personal"));
  return activeWorkspaces(hasPersonal ? list : [PERSONAL_ENTRY, ...list]);
}

/** People know their personal workspace by their own first name. */
export function workspaceLabel(
  entry: Pick<WorkspaceListEntry, "type" | "label">,
  userName: string | undefined,
): string {
  const firstName = userName?.trim().split(/\s+/)[0];
  return (entry.type === "personal" && firstName) || entry.label;
}
