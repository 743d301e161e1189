import { useLocalFileSelect } from "../../sources/files/useLocalFileSelect";
import { KeptRows, type KeptRowsProps } from "../../sources/rows/KeptRows";
import { ReadyToPresentRow } from "../../sources/rows/ReadyToPresentRow";
import type { ChannelFileRow } from "./channelFileRows";

/** The files that are buffered without caching, each in a channel. */
export function MediaPackageFileList(props: KeptRowsProps<ChannelFileRow>) {
  const { openFilePicker } = useLocalFileSelect({ source: "present_panel_mp" });
  return (
    <KeptRows {...props}>
      {({ item, isCurrent, select, remove, retry }) => (
        <ReadyToPresentRow
          item={item}
          active={isCurrent}
          onSelect={select}
          onRemove={remove}
          isRemovableOnAir
          removeTitle="Release channel and remove"
          onRetry={retry}
          onAddExport={() => void openFilePicker()}
        />
      )}
    </KeptRows>
  );
}
