import * as z from "zod/mini";
import type { DamBrowseItem, DamPage } from "../../../api/damApi";
import { damApi } from "../../../api/damApi";
import { browserStorage } from "../../../platform/browserStorage";
import { sharedStore } from "../../../stores/sharedStore";
import { DAM_NAV_STATE_PREFIX, DamItemType, type StorageProvider } from "../../../stores/vocabulary";
import { currentWorkspaceSlugAtom } from "../../../stores/workspaceState";

/** Every provider's files lie four levels deep; folders nest within the last one. */
export const DamNavLevel = {
  ACCOUNTS: "accounts",
  WORKSPACES: "workspaces",
  PROJECTS: "projects",
  CHILDREN: "children",
} as const;
export type DamNavLevel = (typeof DamNavLevel)[keyof typeof DamNavLevel];

const DamBreadcrumb = z.object({
  label: z.string(),
  /** The level that it leads to. */
  level: z.enum(DamNavLevel),
  /** Of what was opened: an account, a workspace, a project's root folder or a folder. */
  id: z.optional(z.string()),
});
export type DamBreadcrumb = z.infer<typeof DamBreadcrumb>;

/** Where the presenter is in a provider's tree. It is stored in this form. */
const DamNavState = z.object({
  breadcrumbs: z.array(DamBreadcrumb).check(z.minLength(1)),
  currentLevel: z.enum(DamNavLevel),
  selectedAccountId: z.catch(z.nullable(z.string()), null),
  selectedWorkspaceId: z.catch(z.nullable(z.string()), null),
});
export type DamNavState = z.infer<typeof DamNavState>;

export const ROOT: DamNavState = {
  breadcrumbs: [{ label: "Files", level: DamNavLevel.ACCOUNTS }],
  currentLevel: DamNavLevel.ACCOUNTS,
  selectedAccountId: null,
  selectedWorkspaceId: null,
};

const prefixOf = (damType: StorageProvider) => `${DAM_NAV_STATE_PREFIX}${damType}-`;
/** By workspace: each can be for another client. */
const keyOf = (damType: StorageProvider) =>
  prefixOf(damType) + (sharedStore.get(currentWorkspaceSlugAtom) ?? "");

/** The place that the presenter left last time, or the root. */
export function readDamNavState(damType: StorageProvider): DamNavState {
  const stored = browserStorage.read(keyOf(damType));
  if (!stored) return ROOT;
  try {
    return DamNavState.parse(JSON.parse(stored));
  } catch {
    storeDamNavState(damType, null);
    return ROOT;
  }
}

export function storeDamNavState(damType: StorageProvider, state: DamNavState | null): void {
  browserStorage.write(keyOf(damType), state && JSON.stringify(state));
}

export function forgetDamNavStates(damType: StorageProvider): void {
  for (const key of browserStorage.keys())
    if (key.startsWith(prefixOf(damType))) browserStorage.write(key, null);
}

/** The place that an account, workspace, project or folder leads to; null for a file. */
export function placeOf(item: DamBrowseItem, from: DamNavState): DamNavState | null {
  const { id, name: label } = item;
  const enter = (crumb: Omit<DamBreadcrumb, "label">, changes?: Partial<DamNavState>): DamNavState => ({
    ...from,
    ...changes,
    currentLevel: crumb.level,
    breadcrumbs: [...from.breadcrumbs, { label, ...crumb }],
  });
  switch (from.currentLevel) {
    case DamNavLevel.ACCOUNTS:
      return enter(
        { level: DamNavLevel.WORKSPACES, id },
        { selectedAccountId: id, selectedWorkspaceId: null },
      );
    case DamNavLevel.WORKSPACES:
      return enter({ level: DamNavLevel.PROJECTS, id }, { selectedWorkspaceId: id });
    case DamNavLevel.PROJECTS:
      // Without a root folder nothing can be listed: the project's own id is no folder.
      return enter({ level: DamNavLevel.CHILDREN, id: item.rootFolderId });
    case DamNavLevel.CHILDREN:
      return item.type === DamItemType.FOLDER ? enter({ level: DamNavLevel.CHILDREN, id }) : null;
  }
}

/** The place of one of the breadcrumbs; null when there is no such crumb. */
export function placeOfCrumb(from: DamNavState, index: number): DamNavState | null {
  const crumb = from.breadcrumbs[index];
  if (!crumb) return null;
  const isAbove = (...levels: DamNavLevel[]) => levels.includes(crumb.level);
  return {
    breadcrumbs: from.breadcrumbs.slice(0, index + 1),
    currentLevel: crumb.level,
    selectedAccountId: isAbove(DamNavLevel.ACCOUNTS) ? null : from.selectedAccountId,
    selectedWorkspaceId: isAbove(DamNavLevel.ACCOUNTS, DamNavLevel.WORKSPACES)
      ? null
      : from.selectedWorkspaceId,
  };
}

/** Asks for one page of what a place holds; null when the place lacks an id, so that nothing can be listed. */
export function listPlace(
  damType: StorageProvider,
  { currentLevel, selectedAccountId, selectedWorkspaceId, breadcrumbs }: DamNavState,
  after?: string | null,
): Promise<DamPage> | null {
  if (currentLevel === DamNavLevel.ACCOUNTS) return damApi.listAccounts(damType, after);
  if (!selectedAccountId) return null;
  if (currentLevel === DamNavLevel.WORKSPACES)
    return damApi.listWorkspaces(damType, selectedAccountId, after);
  if (currentLevel === DamNavLevel.PROJECTS) {
    return selectedWorkspaceId
      ? damApi.listProjects(damType, selectedAccountId, selectedWorkspaceId, after)
      : null;
  }
  const folderId = breadcrumbs.at(-1)?.id;
  return folderId ? damApi.listFolderChildren(damType, selectedAccountId, folderId, after) : null;
}
