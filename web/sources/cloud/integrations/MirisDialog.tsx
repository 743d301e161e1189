import { MirisAssetDialog } from "../../../scene3d/account/MirisAssetDialog";
import { useMirisStreamActions } from "../../../streaming/useMirisStreamActions";
import { presentScene } from "../../presenting/presentScene";
import { refreshMirisConnection } from "../connection/mirisConnection";

export interface IntegrationDialogProps {
  open: boolean;
  onOpenChange: (isOpen: boolean) => void;
  onPresented: () => void;
}

/** Chooses a 3D scene in a meeting, and presents it. */
export function MirisDialog({ open, onOpenChange, onPresented }: IntegrationDialogProps) {
  const { start } = useMirisStreamActions();
  return (
    <MirisAssetDialog
      open={open}
      presentsAtOnce
      onOpenChange={(isOpen) => {
        // The list behind the dialog says whether the account is connected.
        if (!isOpen) void refreshMirisConnection();
        onOpenChange(isOpen);
      }}
      onConfirm={(asset) => {
        onPresented();
        void presentScene(asset, start);
      }}
    />
  );
}
