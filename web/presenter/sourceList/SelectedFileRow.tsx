import { X, Zap } from "lucide-react";
import type { ReactNode } from "react";
import { assetIdOf } from "../../ingest/upload/queue/uploadQueue";
import { FileThumbnail } from "../../sources/rows/FileThumbnail";
import { readyItemLabels } from "../../sources/rows/readyItems";
import { useAtomValue } from "../../stores/sharedStore";
import { spriteUrlsAtom, uploadQueueAtom } from "../../stores/uploadQueueState";
import { DamType, StreamMode } from "../../stores/vocabulary";
import { fileNameOf, type SelectedSource } from "../../streaming/store/selectedSource";
import { FileName } from "../../ui/FileName";
import { IconButton } from "../../ui/IconButton";
import { ListRow } from "../../ui/ListRow";
import { StatusDot } from "../../ui/StatusDot";
import { useBufferingState } from "../quality/useBufferingState";
import type { SelectedRowProps } from "./SelectedCaptureRow";

/** The selected file, while no list has a row for it. */
export function SelectedFileRow({ source, onRemove }: SelectedRowProps) {
  const name = fileNameOf(source) ?? "Video file";
  const assetId = source.damFile?.assetId;
  const sprite = useAtomValue(spriteUrlsAtom).get(assetId ?? "");
  const upload = useAtomValue(uploadQueueAtom).find(
    (item) => item.fileName.toLowerCase() === name.toLowerCase() || assetIdOf(item) === assetId,
  );
  const { thumbnailUrl, vttUrl } = [sprite, source, upload].find((one) => one?.thumbnailUrl) ?? {};
  const { activeFileMode } = useBufferingState();
  return (
    <ListRow
      current
      tile={
        <FileThumbnail
          thumbnailUrl={thumbnailUrl}
          vttUrl={vttUrl}
          corner={sourceStateBadge(source, activeFileMode)}
        />
      }
      name={<FileName name={name} />}
      more={readyItemLabels(source).sizeLabel}
      actions={
        <IconButton label={`Remove ${name}`} onClick={onRemove}>
          <X size={16} />
        </IconButton>
      }
    />
  );
}

/** A value and not a component: without a badge the tile has no corner at all. */
function sourceStateBadge({ damFile }: SelectedSource, activeFileMode: StreamMode): ReactNode {
  if (damFile && damFile.damType !== DamType.LOCAL) return null;
  return activeFileMode === StreamMode.WebRTC ? <Zap size={10} aria-hidden /> : <StatusDot tone="success" />;
}
