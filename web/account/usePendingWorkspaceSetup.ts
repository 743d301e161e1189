import { useReducer } from "react";
import { tabStorage } from "../platform/browserStorage";
import { useCurrentWorkspace } from "./useCurrentWorkspace";

const PENDING_SETUP_DISMISSED_KEY = "pending-setup-dismissed:";

/** Whether to remind somebody that their organisation is not set up yet: once per tab. */
export function usePendingWorkspaceSetup(enabled = true) {
  const { workspace, isLoading } = useCurrentWorkspace(enabled);
  // Also kept here: a framed page may have no storage, and the dialog must still close.
  const [dismissedIds, addDismissedId] = useReducer((ids: string[], id: string) => [...ids, id], []);
  const id = workspace?.organization?.status === "pending_setup" ? workspace.organization.id : undefined;
  const isDue =
    id !== undefined && !dismissedIds.includes(id) && !tabStorage.read(PENDING_SETUP_DISMISSED_KEY + id);
  return {
    open: enabled && !isLoading && isDue,
    isOwner: workspace?.membership?.role === "owner",
    dismiss() {
      if (!id) return;
      tabStorage.write(PENDING_SETUP_DISMISSED_KEY + id, "1");
      addDismissedId(id);
    },
  };
}
