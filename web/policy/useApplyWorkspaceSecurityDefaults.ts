import { useEffect } from "react";
import { useCurrentWorkspace } from "../session/useCurrentWorkspace";
import { useEffectiveFeatureDefaults, useWorkspaces } from "../session/workspaceQueries";
import { sharedStore, useAtomValue } from "../stores/sharedStore";
import { currentWorkspaceSlugAtom } from "../stores/workspaceState";
import {
  isHardwareDrmDefault,
  isHardwareDrmEnforcedDefault,
  protectionAvailability,
  securityDefaultsFromFeatureDefaults,
} from "./securityChoice";
import { applySecurityDefaults, protectionSyncedAtom } from "./securityState";
import { useProtectionEntitlements } from "./useProtection";

const EVERYTHING = protectionAvailability(true);

/** Keeps the protection rules in step with the current workspace while mounted. */
export function useApplyWorkspaceSecurityDefaults(): void {
  const slug = useAtomValue(currentWorkspaceSlugAtom);
  const hasSlug = slug !== null;
  const query = useEffectiveFeatureDefaults(slug, hasSlug);
  const { isLoading } = useCurrentWorkspace(hasSlug);
  const list = useWorkspaces(false);
  const offered = useProtectionEntitlements(hasSlug);
  // Without the list of workspaces the presenter's own choices decide.
  const availability = hasSlug ? offered : EVERYTHING;

  const { data: defaults } = query;
  const isSettled = defaults !== undefined || query.isFetched || query.isError || query.failureCount > 0;
  const isNothingOffered = !availability.drm && !availability.forensic;
  const isSynced = hasSlug
    ? !isLoading && (isNothingOffered || isSettled)
    : list.isError || list.failureCount > 0;

  useEffect(() => {
    // While another workspace loads, what was resolved last goes on: protection never drops by itself.
    if (!isSynced) {
      sharedStore.set(protectionSyncedAtom, false);
      return;
    }
    applySecurityDefaults(
      securityDefaultsFromFeatureDefaults(defaults, availability),
      true,
      isHardwareDrmDefault(defaults),
      isHardwareDrmEnforcedDefault(defaults),
    );
  }, [isSynced, defaults, availability]);
}
