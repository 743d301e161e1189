import { useEffect, useId, useRef } from "react";
import type { PreparedDamFile } from "../../../api/damApi";
import { mediaPackageChannelCountAtom } from "../../../ingest/channel/queue/mediaPackageState";
import { formatDateSlashed, formatDateTimeSlashed } from "../../../lib/formatters";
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
import type { StorageProvider } from "../../../stores/vocabulary";
import { useKeptPlaces } from "../../../ui/keptPlaces";
import { StatusDot } from "../../../ui/StatusDot";
import { GoesLiveNote } from "../../controls/GoesLiveNote";
import { KeptRows, rowIdentity } from "../../rows/KeptRows";
import { ReadyToPresentRow } from "../../rows/ReadyToPresentRow";
import type { ReadyItem } from "../../rows/readyItem";
import { readyItemAction } from "../../rows/readyItems";
import { findPreparation, retryPreparation } from "./cloudPreparation";
import { preparationModeAtom } from "./preparedFiles";
import { cloudReadyItems, hasTwin, removeCloudFile, selectCloudFile } from "./useCloudReadyList";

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

interface ReadyToPresentProps {
  damType: StorageProvider;
  files: readonly PreparedDamFile[];
  isHeld: boolean;
}

/** The prepared files of one provider, in its panel of the console, and those that could not be prepared. */
export function ReadyToPresent({ damType, files, isHeld }: ReadyToPresentProps) {
  const id = useId();
  const queue = useAtomValue(uploadQueueAtom);
  const isDrmOn = useAtomValue(drmActiveAtom);
  const selectedId = useAtomValue(selectedSourceAtom)?.damFile?.assetId;
  const channelCount = useAtomValue(mediaPackageChannelCountAtom) ?? files.length;
  const isInChannels = useAtomValue(preparationModeAtom) === "mediapackage";
  const liveId = useAtomValue(activeDamAssetIdAtom);
  const rows = cloudReadyItems(files, queue).flatMap((prepared) => {
    const file = files.find(({ assetId }) => assetId === prepared.assetId);
    if (!file) return prepared.status === "failed" && prepared.source === damType ? [{ item: prepared }] : [];
    const item = withDrmState(prepared, isDrmOn);
    const progress = progressOf(findPreparation(file.assetId), isInChannels);
    const formatDate = hasTwin(file, files) ? formatDateTimeSlashed : formatDateSlashed;
    const state = item.disabledReason ?? progress ?? formatDate(file.createdAt);
    return [{ item: { ...item, facts: [item.durationLabel, state].filter((fact) => fact !== undefined) } }];
  });
  const { places, added } = useKeptPlaces(rows, isHeld, rowIdentity(liveId));
  const list = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const box = list.current;
    if (added.length > 0 && box && !box.matches(":hover")) box.scrollTop = box.scrollHeight;
  }, [added.length]);
  const renderRow = ({ item }: { item: ReadyItem }) => (
    <ReadyToPresentRow
      key={item.id}
      item={item}
      active={item.id === selectedId}
      onSelect={(row) => void selectCloudFile(row)}
      onRemove={removeCloudFile}
      onRetry={(row) => void retryPreparation(row.id)}
    />
  );
  return (
    <section aria-labelledby={id}>
      {/* With room for the note, which must not move the list. */}
      <header className="flex h-11 flex-col justify-center">
        <div className="flex items-center gap-2">
          <StatusDot tone={rows.some(({ item }) => !item.disabledReason) ? "success" : "off"} />
          <h3 id={id} className="text-body-sm font-semibold">
            Ready to present
            {isInChannels && ` (${channelCount}/${MEDIA_PACKAGE_FILE_LIMIT})`}
          </h3>
        </div>
        <GoesLiveNote />
      </header>
      {/* One place is kept for the next file: it must not push down what the pointer is on. */}
      <div
        ref={list}
        style={{ height: `${3 * Math.min(4, places.length + 1)}rem` }}
        className="-mx-1.5 overflow-y-auto overscroll-contain"
      >
        {rows.length === 0 && places.length === 0 && (
          <p className="px-1.5 text-body-sm text-ink-muted">What you prepare with + is listed here.</p>
        )}
        <KeptRows places={[...places, ...added]} isHeld={isHeld} playingId={liveId}>
          {renderRow}
        </KeptRows>
      </div>
    </section>
  );
}
