import { useEffect } from "react";
import { workspaceKey } from "../account/workspaceQueries";
import { isForbiddenOrNotFound } from "../api/errors";
import { workspacesApi } from "../api/workspacesApi";
import { backoffMs, spreadMs } from "../lib/backoff";
import { retry } from "../lib/retry";
import { onEachConnection } from "../realtime/socket";
import { queryClient } from "../stores/queryClient";
import { atom, sharedStore } from "../stores/sharedStore";
import { currentWorkspaceSlugAtom } from "../stores/workspaceState";
import { applyFeatureDefaults, protectionSyncedAtom } from "./securityState";

const isAskingAnewAtom = atom(false);

/** Whether a start can rely on the protection rules that are applied. */
export const areRulesCurrentAtom = atom((get) => get(protectionSyncedAtom) && !get(isAskingAnewAtom));

/** For a page that can present: an admin may have changed the rules while it heard nothing. */
export function useMissedRules(isPresenter = true): void {
  useEffect(() => (isPresenter ? followMissedRules() : undefined), [isPresenter]);
}

/** Returns the unsubscribe function. */
export const followMissedRules = (): (() => void) =>
  onEachConnection(({ missed, signal }) => {
    if (missed) void askAnew(signal);
  });

/** At once, unlike `onMissedEvents`: until the response comes, a film could go out without its protection. */
async function askAnew(signal: AbortSignal): Promise<void> {
  const slug = sharedStore.get(currentWorkspaceSlugAtom);
  if (!slug) return;
  const finish = () => sharedStore.set(isAskingAnewAtom, false);
  signal.addEventListener("abort", finish);
  sharedStore.set(isAskingAnewAtom, true);
  try {
    const request = () => workspacesApi.getEffectiveFeatureDefaults(slug);
    const rules = await retry(request, {
      delayMs: (attempt) => spreadMs(backoffMs(attempt + 1, 1_000, 10_000), Math.random()),
      // Anything else may hide new rules.
      shouldRetry: (error) => !isForbiddenOrNotFound(error),
      signal,
    });
    // Before the start that waits for them goes on: components apply them only after rendering.
    const isApplied =
      slug === sharedStore.get(currentWorkspaceSlugAtom) && sharedStore.get(protectionSyncedAtom);
    if (isApplied && !signal.aborted) applyFeatureDefaults(rules);
    queryClient.setQueryData([...workspaceKey(slug), "feature-defaults", "effective"], rules);
  } catch {
    // After a refusal the rules stay as they are.
  }
  if (!signal.aborted) finish();
}
