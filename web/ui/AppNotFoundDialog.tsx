import { appNotFoundMessage } from "./appNotFoundMessage";
import { Button } from "./Button";
import type { AppNotFoundPayload } from "./dialogs";
import { NoticeDialog } from "./NoticeDialog";

export function AppNotFoundDialog({ reason, state, onClose }: AppNotFoundPayload & { onClose: () => void }) {
  return (
    <NoticeDialog
      title="App window not found"
      body={appNotFoundMessage(reason, state)}
      widthPx={460}
      onClose={onClose}
    >
      <Button variant="secondary" size="sm" onClick={onClose}>
        Cancel
      </Button>
      <Button size="sm" onClick={onClose}>
        OK
      </Button>
    </NoticeDialog>
  );
}
