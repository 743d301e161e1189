import { useId } from "react";
import type { PreparedDamFile } from "../../../api/damApi";
import { mediaPackageChannelCountAtom } from "../../../ingest/channel/queue/mediaPackageState";
import { formatDateSlashed } from "../../../lib/formatters";
import { drmStateForUpload } from "../../../policy/deliveryOptions";
import { drmActiveAtom } from "../../../policy/securityState";
import { activeDamAssetIdAtom } from "../../../stores/activityState";
import { selectedSourceAtom } from "../../../stores/selectedSource";
import { useAtomValue } from "../../../stores/sharedStore";
import {
  MEDIA_PACKAGE_FILE_LIMIT,
  type UploadQueueItem,
  uploadQueueAtom,
} from "../../../stores/uploadQueueState";
import { StatusDot } from "../../../ui/StatusDot";
import { ReadyToPresentRow } from "../../rows/ReadyToPresentRow";
import type { ReadyItem } from "../../rows/readyItem";
import { readyItemAction } from "../../rows/readyItems";
import { findPreparation } from "./cloudPreparation";
import { preparationModeAtom } from "./preparedFiles";
import { cloudReadyItems, removeCloudFile, selectCloudFile } from "./useCloudReadyList";

function withDrmState(item: ReadyItem, isDrmOn: boolean): ReadyItem {
  if (!readyItemAction(item)) return item;
  const { isDrm, disabledReason } = drmStateForUpload(isDrmOn, item.drmProtected, "prepare");
  return { ...item, isDrm, disabledReason, selectable: item.selectable && !disabledReason };
}

/** What the service still does with a file that can be presented already. */
function progressOf(item: UploadQueueItem | undefined, isInChannels: boolean): string | undefined {
  if (item?.status !== "processing" || Boolean(item.useMediaPackage) !== isInChannels) return undefined;
  return `${item.convertMode === "transcode" ? "Converting" : "Buffering"}: ${item.progress}%`;
}

/** The prepared files of one provider, in its panel of the console. */
export function ReadyToPresent({ files }: { files: readonly PreparedDamFile[] }) {
  const id = useId();
  const queue = useAtomValue(uploadQueueAtom);
  const isDrmOn = useAtomValue(drmActiveAtom);
  const selectedId = useAtomValue(selectedSourceAtom)?.damFile?.assetId;
  const channelCount = useAtomValue(mediaPackageChannelCountAtom) ?? files.length;
  const isInChannels = useAtomValue(preparationModeAtom) === "mediapackage";
  const liveId = useAtomValue(activeDamAssetIdAtom);
  const rows = cloudReadyItems(files, queue).flatMap((prepared) => {
    const file = files.find(({ assetId }) => assetId === prepared.assetId);
    // What is live stands under "Now playing".
    if (!file || prepared.id === liveId) return [];
    const item = withDrmState(prepared, isDrmOn);
    const progress = progressOf(findPreparation(file.assetId), isInChannels);
    const state = item.disabledReason ?? progress ?? formatDateSlashed(file.createdAt);
    return [{ ...item, facts: [item.durationLabel, state].filter((fact) => fact !== undefined) }];
  });
  if (rows.length === 0) return null;
  return (
    <section aria-labelledby={id}>
      <header className="flex h-7 items-center gap-2">
        <StatusDot tone={rows.some(({ disabledReason }) => !disabledReason) ? "success" : "off"} />
        <h3 id={id} className="text-body-sm font-semibold">
          Ready to present
          {isInChannels && ` (${channelCount}/${MEDIA_PACKAGE_FILE_LIMIT})`}
        </h3>
      </header>
      <div className="-mx-1.5 max-h-48 overflow-y-auto overscroll-contain">
        {rows.map((item) => (
          <ReadyToPresentRow
            key={item.id}
            item={item}
            active={item.id === selectedId}
            onSelect={(row) => void selectCloudFile(row)}
            onRemove={(row) => void removeCloudFile(row)}
          />
        ))}
      </div>
    </section>
  );
}
