import { useState } from "react";
import { MirisAssetDialog } from "../../scene3d/account/MirisAssetDialog";
import { useMirisConnection } from "../../sources/cloud/connection/mirisConnection";
import { isReplaceableAtom } from "../../stores/presentation";
import { useAtomValue } from "../../stores/sharedStore";
import { useSelectMirisSource } from "../../streaming/useStreaming";
import { Spinner } from "../../ui/Spinner";
import { MirisConnectForm } from "./MirisConnectForm";

/** Connects a Miris account, and then offers its scenes. */
export default function MirisIntegrationPanel({ onClose }: { onClose: () => void }) {
  const { loading, authenticated } = useMirisConnection();
  const { selectMirisSource } = useSelectMirisSource();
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
          onConfirm={({ id, name }) => void selectMirisSource({ mirisAssetUuid: id, mirisAssetName: name })}
        />
      )}
    </>
  );
}
