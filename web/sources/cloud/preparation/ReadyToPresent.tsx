import { useId } from "react";
import type { PreparedDamFile } from "../../../api/types";
import { mediaPackageChannelCountAtom } from "../../../ingest/channel/queue/mediaPackageState";
import { drmStateForUpload } from "../../../policy/deliveryOptions";
import { drmActiveAtom } from "../../../policy/securityState";
import { useAtomValue } from "../../../stores/sharedStore";
import { MEDIA_PACKAGE_FILE_LIMIT, uploadQueueAtom } from "../../../stores/uploadQueueState";
import { selectedSourceAtom } from "../../../streaming/store/selectedSource";
import { StatusDot } from "../../../ui/StatusDot";
import { ReadyToPresentRow } from "../../rows/ReadyToPresentRow";
import type { ReadyItem } from "../../rows/readyItem";
import { readyItemAction } from "../../rows/readyItems";
import { preparationModeAtom } from "./preparedFiles";
import { cloudReadyItems, removeCloudFile, selectCloudFile } from "./useCloudReadyList";

function withDrmState(item: ReadyItem, isDrmOn: boolean): ReadyItem {
  if (!readyItemAction(item)) return item;
  const { isDrm, disabledReason } = drmStateForUpload(isDrmOn, item.drmProtected, "prepare");
  return { ...item, isDrm, disabledReason, selectable: item.selectable && !disabledReason };
}

/** The prepared files of one provider, in its panel of the console. */
export function ReadyToPresent({ files }: { files: readonly PreparedDamFile[] }) {
  const id = useId();
  const queue = useAtomValue(uploadQueueAtom);
  const isDrmOn = useAtomValue(drmActiveAtom);
  const selectedId = useAtomValue(selectedSourceAtom)?.damFile?.assetId;
  const channelCount = useAtomValue(mediaPackageChannelCountAtom) ?? files.length;
  const isInChannels = useAtomValue(preparationModeAtom) === "mediapackage";
  if (files.length === 0) return null;
  const items = cloudReadyItems(files, queue).filter(({ assetId }) => assetId !== undefined);
  return (
    <section aria-labelledby={id}>
      <header className="flex h-7 items-center gap-2">
        <StatusDot tone="success" />
        <h3 id={id} className="text-body-sm font-semibold">
          Ready to present
          {isInChannels && ` (${channelCount}/${MEDIA_PACKAGE_FILE_LIMIT})`}
        </h3>
      </header>
      <div className="-mx-1.5 max-h-48 overflow-y-auto overscroll-contain">
        {items.map((item) => (
          <ReadyToPresentRow
            key={item.id}
            item={withDrmState(item, isDrmOn)}
            active={item.id === selectedId}
            onSelect={(row) => void selectCloudFile(row)}
            onRemove={(row) => void removeCloudFile(row)}
          />
        ))}
      </div>
    </section>
  );
}
