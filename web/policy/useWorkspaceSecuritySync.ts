import { useEffect, useState } from "react";
import { workspacesApi } from "../api/workspacesApi";
import { retryWithDelays } from "../lib/retry";
import { useAtomValue } from "../stores/sharedStore";
import { currentWorkspaceSlugAtom } from "../stores/workspaceState";
import { applyFeatureDefaults } from "./securityState";

export const SECURITY_SYNC_RETRY_DELAYS_MS = [500, 1_500] as const;

export type SecuritySyncState = "idle" | "unscoped" | "syncing" | "synced" | "failed";

async function syncSecurity(slug: string, signal: AbortSignal): Promise<void> {
  const ask = <Answer>(request: () => Promise<Answer>) =>
    retryWithDelays(request, SECURITY_SYNC_RETRY_DELAYS_MS, signal);
  await ask(() => workspacesApi.getWorkspace(slug));
  const defaults = await ask(() => workspacesApi.getEffectiveFeatureDefaults(slug));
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
