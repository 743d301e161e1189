import { useState } from "react";
import { type ChosenMirisAsset, MirisAssetDialog } from "../../scene3d/account/MirisAssetDialog";
import { useMirisConnection } from "../../sources/cloud/connection/mirisConnection";
import { isReplaceableAtom } from "../../stores/presentation";
import { useAtomValue } from "../../stores/sharedStore";
import { SourceType } from "../../stores/vocabulary";
import { streaming } from "../../streaming/streaming";
import { Spinner } from "../../ui/Spinner";
import { MirisConnectForm } from "./MirisConnectForm";

function select({ id, name }: ChosenMirisAsset): void {
  void streaming.selectSource({ type: SourceType.Miris, mirisAssetUuid: id, mirisAssetName: name });
}

/** Connects a Miris account, and then offers its scenes. */
export default function MirisIntegrationPanel({ onClose }: { onClose: () => void }) {
  const { loading, authenticated } = useMirisConnection();
  const presentsAtOnce = useAtomValue(isReplaceableAtom);
  const [hasConnected, setConnected] = useState(false);
  // What the dialog disconnects stays open there, to be connected again.
  const [isChoosing, setChoosing] = useState(false);
  if (!loading && !isChoosing && (authenticated || hasConnected)) setChoosing(true);

  if (!loading && !isChoosing) return <MirisConnectForm onConnected={() => setConnected(true)} />;
  return (
    <>
      <Spinner size={24} className="mx-auto my-6 text-ink-muted" />
      {isChoosing && (
        <MirisAssetDialog
          open
          presentsAtOnce={presentsAtOnce}
          onOpenChange={(isOpen) => isOpen || onClose()}
          onConfirm={select}
        />
      )}
    </>
  );
}
