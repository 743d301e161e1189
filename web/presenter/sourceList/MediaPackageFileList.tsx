import { mediaPackageSyncingAtom } from "../../ingest/channel/queue/mediaPackageState";
import { ReadyToPresentRow } from "../../sources/rows/ReadyToPresentRow";
import { useAtomValue } from "../../stores/sharedStore";
import { channelFileRowsAtom } from "./channelFileRows";

/** The files that are buffered without caching, each in a channel. */
export function MediaPackageFileList({ show = "all" }: { show?: "all" | "current" | "others" }) {
  const isSyncing = useAtomValue(mediaPackageSyncingAtom);
  const rows = useAtomValue(channelFileRowsAtom).filter(
    ({ isCurrent }) => show === "all" || isCurrent === (show === "current"),
  );
  if (rows.length === 0) {
    const text = isSyncing ? "Loading videos..." : "No videos yet";
    return <p className="px-1.5 py-2 text-body-sm text-ink-muted">{text}</p>;
  }
  return rows.map(({ item, isCurrent, select, remove, retry }) => (
    <ReadyToPresentRow
      key={item.id}
      item={item}
      active={isCurrent}
      onSelect={select}
      onRemove={remove}
      removeTitle="Release channel and remove"
      onRetry={retry}
    />
  ));
}
