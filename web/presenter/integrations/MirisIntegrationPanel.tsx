import { type ChosenMirisAsset, MirisAssetDialog } from "../../scene3d/account/MirisAssetDialog";
import { useMirisConnection } from "../../sources/cloud/connection/mirisConnection";
import { SourceType } from "../../stores/vocabulary";
import { streaming } from "../../streaming/streaming";
import { Spinner } from "../../ui/Spinner";

function select({ id, name }: ChosenMirisAsset): void {
  void streaming.selectSource({ type: SourceType.Miris, mirisAssetUuid: id, mirisAssetName: name });
}

/** Connects a Miris account, and then offers its scenes. */
export default function MirisIntegrationPanel({ onClose }: { onClose: () => void }) {
  const { loading } = useMirisConnection();
  return (
    <>
      <Spinner size={24} className="mx-auto my-6 text-ink-muted" />
      {!loading && (
        <MirisAssetDialog open onOpenChange={(isOpen) => !isOpen && onClose()} onConfirm={select} />
      )}
    </>
  );
}
