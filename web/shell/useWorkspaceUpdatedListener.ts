import { useEffect } from "react";
import type { WorkspaceListEntry } from "../api/workspacesApi";
import { combineEnds } from "../lib/combineEnds";
import { bootLoader } from "../platform/bootLoader";
import { queryClient } from "../stores/queryClient";

async function refreshWorkspaces(): Promise<void> {
  await queryClient.invalidateQueries({ queryKey: ["workspaces"] });
  const list = queryClient.getQueryData<WorkspaceListEntry[]>(["workspaces"]);
  const stale = list ? list.map(({ slug }) => ["organization", slug]) : [["organization"]];
  await Promise.all(stale.map((queryKey) => queryClient.invalidateQueries({ queryKey })));
}

const BURST_MS = 300;

let isPending = false;

/** An admin can change many members at once. One refresh covers what changes until it begins. */
export function refreshWorkspacesSoon(): void {
  if (isPending) return;
  isPending = true;
  setTimeout(() => {
    isPending = false;
    void refreshWorkspaces();
  }, BURST_MS);
}

/** Handles a change to one of the user's workspaces: its name, rules or members. */
export function useWorkspaceUpdatedListener(): void {
  useEffect(() => {
    const end = new AbortController();
    // The event channel's client is no part of the first load; pages that need it load it themselves.
    const follow = async () => {
      const [{ hear }, { onMissedEvents }, { workspaceEvents }] = await Promise.all([
        import("../realtime/hear"),
        import("../realtime/socket"),
        import("../realtime/events/workspace"),
      ]);
      if (end.signal.aborted) return;
      const stop = combineEnds(
        hear(workspaceEvents, { "workspace-updated": refreshWorkspacesSoon }),
        onMissedEvents(refreshWorkspacesSoon),
      );
      end.signal.addEventListener("abort", stop);
    };
    // An idle page is no sign that it is there: it also idles while it waits for its first view's script.
    void bootLoader.gone.then(() => {
      if (!end.signal.aborted) follow().catch(() => undefined);
    });
    return () => end.abort();
  }, []);
}
