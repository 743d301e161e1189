import { useEffect } from "react";
import { workspaceKey } from "../account/workspaceQueries";
import { isForbiddenOrNotFound } from "../api/errors";
import { workspacesApi } from "../api/workspacesApi";
import { backoffMs, spreadMs } from "../lib/backoff";
import { delay } from "../lib/delay";
import { retry } from "../lib/retry";
import { workspaceEvents } from "../realtime/events/workspace";
import { onEvents } from "../realtime/onEvents";
import { followSocket, onEachConnection } from "../realtime/socket";
import { queryClient } from "../stores/queryClient";
import { atom, sharedStore } from "../stores/sharedStore";
import { currentWorkspaceSlugAtom } from "../stores/workspaceState";
import { applyFeatureDefaults, protectionSyncedAtom } from "./securityState";

/** A workspace can change many times in a row, as when a whole team is invited. */
const BURST_MS = 300;

/** The latest request for the rules. An earlier response may be older than the change. */
const requestAtom = atom<symbol | null>(null);

/** Whether a start can rely on the protection rules that are applied. */
export const areRulesCurrentAtom = atom((get) => get(protectionSyncedAtom) && get(requestAtom) === null);

/** For a page that can present: an admin has changed the workspace, or may have while the page heard nothing. */
export function useMissedRules(isPresenter = true): void {
  useEffect(() => (isPresenter ? followMissedRules() : undefined), [isPresenter]);
}

/** Returns the unsubscribe function. */
export function followMissedRules(): () => void {
  let connection = AbortSignal.abort();
  const ends = [
    onEachConnection(({ missed, signal }) => {
      connection = signal;
      if (missed) void askAnew(signal);
    }),
    followSocket((socket) =>
      onEvents(socket, workspaceEvents.toPage, {
        "workspace-updated": () => void askAnew(connection, BURST_MS),
      }),
    ),
  ];
  return () => {
    for (const end of ends) end();
  };
}

/** At once, other than what is only shown: until the answer comes, a film could go out without its protection. */
async function askAnew(signal: AbortSignal, waitMs = 0): Promise<void> {
  const slug = sharedStore.get(currentWorkspaceSlugAtom);
  if (!slug || signal.aborted) return;
  const request = Symbol("request");
  const isLatest = () => sharedStore.get(requestAtom) === request;
  const finish = () => {
    if (isLatest()) sharedStore.set(requestAtom, null);
  };
  signal.addEventListener("abort", finish);
  sharedStore.set(requestAtom, request);
  try {
    await delay(waitMs, signal);
    if (!isLatest()) return;
    const rules = await retry(() => workspacesApi.getEffectiveFeatureDefaults(slug), {
      delayMs: (attempt) => spreadMs(backoffMs(attempt + 1, 1_000, 10_000), Math.random()),
      // Anything else may hide new rules.
      shouldRetry: (error) => isLatest() && !isForbiddenOrNotFound(error),
      signal,
    });
    if (!isLatest()) return;
    // Before the start that waits for them goes on: components apply them only after rendering.
    const isApplied =
      slug === sharedStore.get(currentWorkspaceSlugAtom) && sharedStore.get(protectionSyncedAtom);
    if (isApplied) applyFeatureDefaults(rules);
    queryClient.setQueryData([...workspaceKey(slug), "feature-defaults", "effective"], rules);
  } catch {
    // After a refusal the rules stay as they are.
  }
  finish();
}
