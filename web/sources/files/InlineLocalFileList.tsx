import { streamingStatusAtom } from "../../stores/activityState";
import { isPresentingAtom } from "../../stores/presentation";
import { useAtomValue } from "../../stores/sharedStore";
import { StatusDot } from "../../ui/StatusDot";
import { KeptRows, type KeptRowsProps } from "../rows/KeptRows";
import { ReadyToPresentRow } from "../rows/ReadyToPresentRow";
import type { LocalFileRow } from "./localFileRows";

/** The files of this computer in the console: real-time ones, running uploads, and those that the service holds. */
export function InlineLocalFileList(props: KeptRowsProps<LocalFileRow>) {
  const isPublishing = useAtomValue(isPresentingAtom);
  return (
    <KeptRows {...props}>
      {({ item, isCurrent, select, remove, addNewerExport }) => (
        <ReadyToPresentRow
          item={item}
          active={isCurrent}
          onSelect={select}
          onRetry={select}
          onRemove={remove}
          onAddExport={addNewerExport}
          statusDot={
            isCurrent && isPublishing && item.source === "local" ? <PublisherQualityDot /> : undefined
          }
        />
      )}
    </KeptRows>
  );
}

function PublisherQualityDot() {
  const reason = useAtomValue(streamingStatusAtom).publisherStats?.qualityLimitationReason;
  return <StatusDot tone={reason === "cpu" || reason === "bandwidth" ? "danger" : "success"} />;
}
