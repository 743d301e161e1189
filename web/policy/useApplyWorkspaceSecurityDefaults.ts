import { useEffect } from "react";
import { useCurrentWorkspace } from "../account/useCurrentWorkspace";
import { useEffectiveFeatureDefaults, useWorkspace, useWorkspaces } from "../account/workspaceQueries";
import { isForbiddenOrNotFound, isSessionRefused } from "../api/errors";
import { spreadMs } from "../lib/backoff";
import { sharedStore, useAtomValue } from "../stores/sharedStore";
import { currentWorkspaceSlugAtom } from "../stores/workspaceState";
import { applyFeatureDefaults, protectionSyncedAtom } from "./securityState";

const ASK_AGAIN_MS = 10_000;

interface Asked {
  data: unknown;
  error: unknown;
  errorUpdateCount: number;
  refetch(): unknown;
}

/** The service's lasting refusal is an answer too: there are no settings then. An outage or a proxy's refusal is none. */
const isRefused = ({ data, error }: Asked) =>
  data === undefined && (isForbiddenOrNotFound(error) || isSessionRefused(error));
const isAnswered = (query: Asked) => query.data !== undefined || isRefused(query);

/** Each query has its own few retries; an outage can last longer than those. */
function useAskingAgain(queries: Asked[]): void {
  const failures = queries.reduce((sum, { errorUpdateCount }) => sum + errorUpdateCount, 0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each failure
  useEffect(() => {
    // A 401 may come from a node that doesn't know the session yet.
    const failed = queries.filter(
      ({ data, error }) => data === undefined && error !== null && !isForbiddenOrNotFound(error),
    );
    if (failed.length === 0) return;
    const timer = setTimeout(
      () => {
        for (const query of failed) void query.refetch();
      },
      spreadMs(ASK_AGAIN_MS, Math.random()),
    );
    return () => clearTimeout(timer);
  }, [failures]);
}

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
  useAskingAgain([list, record, settings]);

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
