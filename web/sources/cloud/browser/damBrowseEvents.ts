import { MixpanelEvent } from "../../../analytics/events";
import { mixpanelService } from "../../../analytics/service";
import type { DamBrowseItem } from "../../../api/damApi";
import { CLOUD_PROVIDERS } from "../../../stores/cloudProviders";
import type { StorageProvider } from "../../../stores/vocabulary";
import type { DamNavLevel, DamNavState } from "./damPlace";

type BrowseAction =
  | "LoadMoreAccounts"
  | "LoadMoreWorkspaces"
  | "LoadMoreProjects"
  | "LoadMoreAssets"
  | "SelectSource"
  | "SelectAccount"
  | "SelectWorkspace"
  | "SelectProject"
  | "SelectFolder"
  | "PrepareFileStart"
  | "PrepareFileFailure";

type BrowseEvent = [action: BrowseAction, props: object];

export function trackDamBrowseEvent(damType: StorageProvider, ...[action, props]: BrowseEvent): void {
  const name = `Desktop${CLOUD_PROVIDERS[damType].eventKey}${action}` as const;
  mixpanelService.track(MixpanelEvent[name], { ...props });
}

/** An entry of the given level was opened. */
export function openedEvent(level: DamNavLevel, { id, name, ...item }: DamBrowseItem): BrowseEvent {
  switch (level) {
    case "accounts":
      return ["SelectAccount", { accountId: id, accountName: name, accountRoles: item.roles }];
    case "workspaces":
      return ["SelectWorkspace", { workspaceId: id, workspaceName: name }];
    case "projects": {
      const { rootFolderId: projectRootFolderId, workspaceId: projectWorkspaceId } = item;
      return ["SelectProject", { projectId: id, projectName: name, projectRootFolderId, projectWorkspaceId }];
    }
    case "children":
      return ["SelectFolder", { assetId: id, assetName: name, assetType: "folder" }];
  }
}

/** A breadcrumb was pressed, and is now the last one. */
export function jumpedEvent({ currentLevel, breadcrumbs }: DamNavState): BrowseEvent {
  const { id, label } = breadcrumbs.at(-1) ?? {};
  switch (currentLevel) {
    case "accounts":
      return ["SelectAccount", { accountId: id, accountName: label }];
    case "workspaces":
      return ["SelectWorkspace", { workspaceId: id, workspaceName: label }];
    case "projects":
      return ["SelectProject", { projectId: id, projectName: label }];
    case "children":
      return ["SelectFolder", { folderId: id, folderName: label }];
  }
}

interface LoadedCounts {
  currentCount: number;
  loadedCount: number;
}

export function loadedMoreEvent(place: DamNavState, counts: LoadedCounts): BrowseEvent {
  switch (place.currentLevel) {
    case "accounts":
      return ["LoadMoreAccounts", counts];
    case "workspaces":
      return ["LoadMoreWorkspaces", { accountId: place.selectedAccountId, ...counts }];
    case "projects":
      return ["LoadMoreProjects", { workspaceId: place.selectedWorkspaceId, ...counts }];
    case "children":
      return ["LoadMoreAssets", { folderId: place.breadcrumbs.at(-1)?.id, ...counts }];
  }
}
