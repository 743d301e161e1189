import { Zap } from "lucide-react";
import type { ReactNode } from "react";
import { isDrmMediaPackageAsset } from "../../analytics/drmAssets";
import { formatDateTimeSlashed, formatDurationOrEmpty } from "../../lib/formatters";
import { FileThumbnail } from "../../sources/rows/FileThumbnail";
import { ProviderSourceIcon } from "../../sources/rows/ProviderSourceIcon";
import { readyItemLabels } from "../../sources/rows/readyItems";
import { cloudProviderOf } from "../../stores/cloudProviders";
import { fileNameOf, type SelectedSource } from "../../stores/selectedSource";
import { useAtomValue } from "../../stores/sharedStore";
import { spriteUrlsAtom } from "../../stores/uploadQueueState";
import { DamType, StreamMode } from "../../stores/vocabulary";
import { FileName } from "../../ui/FileName";
import { ListTile } from "../../ui/ListRow";
import { LockGlyph } from "../../ui/LockGlyph";
import { StatusDot } from "../../ui/StatusDot";
import { useBufferingState, useUploadOf } from "../quality/useBufferingState";
import { SelectedRow, type SelectedRowProps } from "./SelectedRow";

/** The selected file, while no list has a row for it. */
export function SelectedFileRow({ source, obstacle, onClearSource }: SelectedRowProps) {
  const name = fileNameOf(source) ?? "Video file";
  const assetId = source.damFile?.assetId;
  const sprite = useAtomValue(spriteUrlsAtom).get(assetId ?? "");
  const upload = useUploadOf(source);
  const { thumbnailUrl, vttUrl } = [sprite, source, upload].find((one) => one?.thumbnailUrl) ?? {};
  const corner = SourceStateBadge(source, useBufferingState().activeFileMode);
  // As in the lists, no thumbnail tells what a protected file shows.
  const isProtected = upload?.useDrm || isDrmMediaPackageAsset(assetId);
  return (
    <SelectedRow
      tile={
        isProtected ? (
          <ListTile className="bg-stage text-white group-data-current/row:bg-stage" corner={corner}>
            <LockGlyph size={16} />
          </ListTile>
        ) : (
          <FileThumbnail thumbnailUrl={thumbnailUrl} vttUrl={vttUrl} corner={corner} />
        )
      }
      name={<FileName name={name} />}
      more={obstacle ? <span title={obstacle}>{obstacle}</span> : fileFacts(source)}
      removeLabel={`Remove ${name}`}
      onClearSource={onClearSource}
    />
  );
}

/** A cloud file is told by its length and date, as its versions can share a name, any other file by its size. */
function fileFacts(source: SelectedSource): ReactNode {
  if (!cloudProviderOf(source.damFile)) return readyItemLabels(source).sizeLabel;
  const { metadataDuration, createdAt } = source.damFile ?? {};
  return (
    <span className="flex gap-2">
      {[formatDurationOrEmpty(metadataDuration), formatDateTimeSlashed(createdAt)].map(
        (fact) => fact && <span key={fact}>{fact}</span>,
      )}
    </span>
  );
}

/** A value and not a component: without a badge the tile has no corner at all. */
function SourceStateBadge({ damFile }: SelectedSource, activeFileMode: StreamMode): ReactNode {
  const provider = cloudProviderOf(damFile);
  if (provider) return <ProviderSourceIcon source={provider} />;
  if (damFile && damFile.damType !== DamType.LOCAL) return null;
  return activeFileMode === StreamMode.WebRTC ? <Zap size={10} aria-hidden /> : <StatusDot tone="success" />;
}
