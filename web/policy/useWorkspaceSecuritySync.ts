import { useEffect, useState } from "react";
import { isForbiddenOrNotFound } from "../api/errors";
import { workspacesApi } from "../api/workspacesApi";
import { retryPress } from "../lib/retry";
import { useAtomValue } from "../stores/sharedStore";
import { currentWorkspaceSlugAtom, PERSONAL_WORKSPACE_SLUG } from "../stores/workspaceState";
import { applyFeatureDefaults } from "./securityState";

export type SecuritySyncState = "idle" | "unscoped" | "syncing" | "synced" | "failed";

async function syncSecurity(slug: string, signal: AbortSignal): Promise<void> {
  await retryPress(() => workspacesApi.getWorkspace(slug), signal);
  const defaults = await retryPress(() => workspacesApi.getEffectiveFeatureDefaults(slug), signal).catch(
    (error: unknown) => {
      // The personal workspace may have none.
      if (slug === PERSONAL_WORKSPACE_SLUG && isForbiddenOrNotFound(error)) return undefined;
      throw error;
    },
  );
  signal.throwIfAborted();
  applyFeatureDefaults(defaults);
}

/** For a window that shows no workspace and must still present by its rules. */
export function useWorkspaceSecuritySync(enabled = true): SecuritySyncState {
  const slug = useAtomValue(currentWorkspaceSlugAtom);
  const [outcome, setOutcome] = useState<{ slug: string; state: "synced" | "failed" } | null>(null);

  useEffect(() => {
    setOutcome(null);
    if (!slug || !enabled) return;
    const run = new AbortController();
    const finish = (state: "synced" | "failed") => {
      if (!run.signal.aborted) setOutcome({ slug, state });
    };
    syncSecurity(slug, run.signal).then(
      () => finish("synced"),
      () => finish("failed"),
    );
    return () => run.abort();
  }, [slug, enabled]);

  if (!slug) return "unscoped";
  if (!enabled) return "idle";
  return outcome?.slug === slug ? outcome.state : "syncing";
}
