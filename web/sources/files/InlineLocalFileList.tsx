import { streamingStatusAtom } from "../../stores/activityState";
import { isPresentingAtom } from "../../stores/presentation";
import { useAtomValue } from "../../stores/sharedStore";
import { StatusDot } from "../../ui/StatusDot";
import { ReadyToPresentRow } from "../rows/ReadyToPresentRow";
import { useHeldOrder } from "../rows/useHeldOrder";
import { isDuplicateLocalFile, localFileRowsAtom } from "./localFileRows";
import { isLoadingLocalFilesAtom } from "./storedLocalFiles";
import { useLocalFileSelect } from "./useLocalFileSelect";

interface InlineLocalFileListProps {
  /** While a file is presented, it stands apart from the others. */
  show?: "all" | "current" | "others";
}

/** The files of this computer in the console: real-time ones, running uploads, and those that the service holds. */
export function InlineLocalFileList({ show = "all" }: InlineLocalFileListProps) {
  const isPublishing = useAtomValue(isPresentingAtom);
  const isLoading = useAtomValue(isLoadingLocalFilesAtom);
  const listed = useAtomValue(localFileRowsAtom).filter(
    ({ isCurrent }) => show === "all" || isCurrent === (show === "current"),
  );
  const { rows, pointer } = useHeldOrder(listed, ({ item }) => item.name);
  if (rows.length === 0) {
    return (
      show === "all" &&
      isLoading && <p className="px-1.5 py-2 text-body-sm text-ink-muted">Loading files...</p>
    );
  }
  return (
    <div className="contents" {...pointer}>
      {rows.map(({ item, isCurrent, select, remove }) => (
        <ReadyToPresentRow
          key={item.id}
          item={item}
          active={isCurrent}
          onSelect={select}
          onRemove={remove}
          statusDot={
            isCurrent && isPublishing && item.source === "local" ? <PublisherQualityDot /> : undefined
          }
        />
      ))}
    </div>
  );
}

/**
 * The same files for a list that has a picker of its own.
 *
 * @public
 */
export function useLocalFileList({ pickerSource = "local_upload_panel" } = {}) {
  const { openFilePicker } = useLocalFileSelect({
    source: pickerSource,
    isDuplicateFile: isDuplicateLocalFile,
  });
  return {
    rows: useAtomValue(localFileRowsAtom),
    isLoadingFiles: useAtomValue(isLoadingLocalFilesAtom),
    handleAddFiles: openFilePicker,
  };
}

function PublisherQualityDot() {
  const reason = useAtomValue(streamingStatusAtom).publisherStats?.qualityLimitationReason;
  return <StatusDot tone={reason === "cpu" || reason === "bandwidth" ? "danger" : "success"} />;
}
