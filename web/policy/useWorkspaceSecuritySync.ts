import { useEffect, useState } from "react";
import { isForbiddenOrNotFound } from "../api/errors";
import { workspacesApi } from "../api/workspacesApi";
import { mayPass, retryWithDelays } from "../lib/retry";
import { useAtomValue } from "../stores/sharedStore";
import { currentWorkspaceSlugAtom, PERSONAL_WORKSPACE_SLUG } from "../stores/workspaceState";
import { applyFeatureDefaults } from "./securityState";

export type SecuritySyncState = "idle" | "unscoped" | "syncing" | "synced" | "failed";

/** Long enough for a change of the network: the window has to be opened anew after the last. */
const SECURITY_SYNC_RETRY_DELAYS_MS = [500, 1_500, 1_500, 1_500, 1_500];

async function syncSecurity(slug: string, signal: AbortSignal): Promise<void> {
  const ask = <Answer>(request: () => Promise<Answer>) =>
    retryWithDelays(request, SECURITY_SYNC_RETRY_DELAYS_MS, signal, mayPass);
  await ask(() => workspacesApi.getWorkspace(slug));
  const defaults = await ask(() => workspacesApi.getEffectiveFeatureDefaults(slug)).catch(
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
