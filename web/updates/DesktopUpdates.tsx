import { DesktopUpdateDialogs } from "./dialogs/DesktopUpdateDialogs";
import { UpdateGate } from "./gate/UpdateGate";

/** Everything about the desktop app's own version. Loaded on demand, and only in the desktop window. */
export default function DesktopUpdates() {
  return (
    <>
      <DesktopUpdateDialogs />
      <UpdateGate />
    </>
  );
}
