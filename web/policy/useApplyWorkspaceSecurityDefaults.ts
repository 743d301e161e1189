import { useEffect } from "react";
import { useCurrentWorkspace } from "../account/useCurrentWorkspace";
import { useEffectiveFeatureDefaults, useWorkspaces } from "../account/workspaceQueries";
import { sharedStore, useAtomValue } from "../stores/sharedStore";
import { currentWorkspaceSlugAtom } from "../stores/workspaceState";
import { applyFeatureDefaults, protectionSyncedAtom } from "./securityState";

/** Keeps the protection rules in step with the current workspace while mounted. */
export function useApplyWorkspaceSecurityDefaults(): void {
  const slug = useAtomValue(currentWorkspaceSlugAtom);
  const hasSlug = slug !== null;
  const query = useEffectiveFeatureDefaults(slug, hasSlug);
  const { isLoading } = useCurrentWorkspace(hasSlug);
  const list = useWorkspaces(false);

  const { data: defaults } = query;
  const isSettled = defaults !== undefined || query.isFetched || query.isError || query.failureCount > 0;
  // Without the list of workspaces the presenter's own choices decide.
  const isSynced = hasSlug ? !isLoading && isSettled : list.isError || list.failureCount > 0;

  useEffect(() => {
    // While another workspace loads, the last settings stay in effect: protection is never switched off by
    // itself.
    if (isSynced) applyFeatureDefaults(defaults);
    else sharedStore.set(protectionSyncedAtom, false);
  }, [isSynced, defaults]);
}
