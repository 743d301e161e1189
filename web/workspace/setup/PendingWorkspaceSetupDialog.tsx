import { ONBOARDING_PATH } from "../../account/workspaceSelection";
import { openAppPath } from "../../platform/openExternally";
import { detectPlatform } from "../../platform/platform";
import { Button } from "../../ui/Button";
import { NoticeDialog } from "../../ui/NoticeDialog";
import { offerLink } from "../../ui/offerLink";

interface PendingWorkspaceSetupDialogProps {
  open: boolean;
  isOwner: boolean;
  onDismiss: () => void;
}

/** Takes what `usePendingWorkspaceSetup` returns. */
export default function PendingWorkspaceSetupDialog(props: PendingWorkspaceSetupDialogProps) {
  const { open, isOwner, onDismiss } = props;
  if (!open) return null;

  async function setUp() {
    if ((await openAppPath(ONBOARDING_PATH, detectPlatform())) === "opened") return onDismiss();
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
      onClose={onDismiss}
    >
      {isOwner ? (
        <Button onClick={() => void setUp()}>Set up now</Button>
      ) : (
        <Button variant="secondary" onClick={onDismiss}>
          Close
        </Button>
      )}
    </NoticeDialog>
  );
}
