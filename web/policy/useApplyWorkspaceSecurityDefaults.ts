import { useEffect } from "react";
import { useCurrentWorkspace } from "../account/useCurrentWorkspace";
import { useEffectiveFeatureDefaults, useWorkspace, useWorkspaces } from "../account/workspaceQueries";
import { isForbiddenOrNotFound } from "../api/errors";
import { sharedStore, useAtomValue } from "../stores/sharedStore";
import { currentWorkspaceSlugAtom } from "../stores/workspaceState";
import { applyFeatureDefaults, protectionSyncedAtom } from "./securityState";

interface Asked {
  data: unknown;
  error: unknown;
}

/** The service's own refusal is an answer too: there are no settings then. Anything else may hide some. */
const isRefused = ({ data, error }: Asked) => data === undefined && isForbiddenOrNotFound(error);
const isAnswered = (query: Asked) => query.data !== undefined || isRefused(query);

/**
 * Keeps the protection rules in step with the current workspace while mounted. Nothing can be started before the
 * service has answered: what the workspace protects by default would go out without protection.
 */
export function useApplyWorkspaceSecurityDefaults(): void {
  const slug = useAtomValue(currentWorkspaceSlugAtom);
  const hasSlug = slug !== null;
  const { isLoading } = useCurrentWorkspace(hasSlug);
  const list = useWorkspaces(false);
  const record = useWorkspace(slug, hasSlug && list.data !== undefined);
  const settings = useEffectiveFeatureDefaults(slug, hasSlug);

  const { data: defaults } = settings;
  // Without the list of workspaces the presenter's own choices decide.
  const isSynced = hasSlug ? !isLoading && isAnswered(record) && isAnswered(settings) : isRefused(list);

  useEffect(() => {
    // While another workspace loads, the last settings stay in effect: protection is never switched off by
    // itself.
    if (isSynced) applyFeatureDefaults(defaults);
    else sharedStore.set(protectionSyncedAtom, false);
  }, [isSynced, defaults]);
}
