import { useReducer } from "react";
import { useCurrentWorkspace } from "../../account/useCurrentWorkspace";
import { ONBOARDING_PATH } from "../../account/workspaceSelection";
import { tabStorage } from "../../platform/browserStorage";
import { openAppPath } from "../../platform/openExternally";
import { detectPlatform } from "../../platform/platform";
import { Button } from "../../ui/Button";
import { NoticeDialog } from "../../ui/NoticeDialog";
import { offerLink } from "../../ui/offerLink";

const PENDING_SETUP_DISMISSED_KEY = "pending-setup-dismissed:";

/** Reminds the members of an organisation that is not set up yet, once per tab. */
function usePendingWorkspaceSetup() {
  const { workspace, isLoading } = useCurrentWorkspace();
  // Also kept here: a framed page may have no storage, and the dialog must still close.
  const [dismissedIds, addDismissedId] = useReducer((ids: string[], id: string) => [...ids, id], []);
  const id = workspace?.organization?.status === "pending_setup" ? workspace.organization.id : undefined;
  const isDue =
    id !== undefined && !dismissedIds.includes(id) && !tabStorage.read(PENDING_SETUP_DISMISSED_KEY + id);
  return {
    open: !isLoading && isDue,
    isOwner: workspace?.membership?.role === "owner",
    dismiss() {
      if (!id) return;
      tabStorage.write(PENDING_SETUP_DISMISSED_KEY + id, "1");
      addDismissedId(id);
    },
  };
}

export default function PendingWorkspaceSetupDialog() {
  const { open, isOwner, dismiss } = usePendingWorkspaceSetup();
  if (!open) return null;

  async function setUp() {
    if ((await openAppPath(ONBOARDING_PATH, detectPlatform())) === "opened") return dismiss();
    await offerLink(window.location.origin + ONBOARDING_PATH, {
      copied: "Paste it into a new browser tab to finish setting up.",
      notCopied: "Open your workspace setup in a browser tab",
    });
  }

  return (
    <NoticeDialog
      title="Set up your workspace"
      body={
        isOwner
          ? "Create a workspace and invite your team to start working together."
          : "Ask your workspace owner to set up the workspace so your team can start working together."
      }
      widthPx={400}
      onClose={dismiss}
    >
      {isOwner ? (
        <Button onClick={() => void setUp()}>Set up now</Button>
      ) : (
        <Button variant="secondary" onClick={dismiss}>
          Close
        </Button>
      )}
    </NoticeDialog>
  );
}
