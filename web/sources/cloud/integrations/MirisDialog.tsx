import { MirisAssetDialog } from "../../../scene3d/account/MirisAssetDialog";
import { presentScene } from "../../presenting/presentScene";
import { refreshMirisConnection } from "../connection/mirisConnection";

/** Chooses a 3D scene in a meeting, and presents it. */
export function MirisDialog({ onClose, onPresented }: { onClose: () => void; onPresented: () => void }) {
  return (
    <MirisAssetDialog
      open
      presentsAtOnce
      onOpenChange={(isOpen) => {
        if (isOpen) return;
        // The list behind the dialog says whether the account is connected.
        void refreshMirisConnection();
        onClose();
      }}
      onConfirm={(asset) => {
        onPresented();
        void presentScene(asset);
      }}
    />
  );
}
