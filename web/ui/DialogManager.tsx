import { AppNotFoundDialog } from "./AppNotFoundDialog";
import { ConfirmDialog } from "./ConfirmDialog";
import { DialogKind, useDialogPayload, useDialogs } from "./dialogs";
import { ScreenPermissionDialog } from "./ScreenPermissionDialog";

/** Shows the dialogs that any code may open with `useDialogs`; one in each page layout. */
export function DialogManager() {
  const { close } = useDialogs();
  const confirm = useDialogPayload(DialogKind.Confirm);
  const appNotFound = useDialogPayload(DialogKind.AppNotFound);
  const screenPermission = useDialogPayload(DialogKind.ScreenPermission);

  return (
    <>
      {confirm && <ConfirmDialog config={confirm} onClose={() => close(DialogKind.Confirm)} />}
      {appNotFound && <AppNotFoundDialog {...appNotFound} onClose={() => close(DialogKind.AppNotFound)} />}
      {screenPermission && <ScreenPermissionDialog onClose={() => close(DialogKind.ScreenPermission)} />}
    </>
  );
}
