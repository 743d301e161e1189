import { MirisAssetDialog } from "../../../scene3d/account/MirisAssetDialog";
import { presentScene } from "../../presenting/presentScene";

/** Chooses a 3D scene in a meeting, and presents it. */
export function MirisDialog({ onClose, onPresented }: { onClose: () => void; onPresented: () => void }) {
  return (
    <MirisAssetDialog
      open
      onOpenChange={(isOpen) => isOpen || onClose()}
      onConfirm={(asset) => {
        onPresented();
        void presentScene(asset);
      }}
    />
  );
}
