import { FileBufferMode } from "../../../policy/bufferModes";
import { fileOptionState } from "../../../policy/fileOption";
import { useFileBufferMode } from "../../../policy/useBufferModes";
import { useSourceAvailability } from "../../../policy/useSourceAvailability";
import { useChannelLimitRefusal } from "../../channels/useChannelLimitRefusal";
import { useLocalFileSelect } from "../../files/useLocalFileSelect";
import { addBrowserFiles, listBrowserFiles } from "../../presenting/browserFiles";
import { SourceOptionRow } from "../../rows/SourceOptionRow";
import { videoFileOption } from "../../rows/sourceOptions";
import { closeSidePanel } from "../panels/sidePanel";
import type { AddEntryProps } from "./addEntry";

/** Where picked files go in each mode. Without an entry the picker buffers them itself. */
const TAKE_FILES: Partial<Record<FileBufferMode, typeof addBrowserFiles>> = {
  [FileBufferMode.MANUAL]: addBrowserFiles,
};

export function AddVideoFile({ hasContent }: AddEntryProps) {
  const takeFiles = TAKE_FILES[useFileBufferMode().mode];
  const { openFilePicker } = useLocalFileSelect({
    source: "meeting-room-add-video",
    ...(takeFiles && {
      onFilesSelected: (files, _path, next) => takeFiles(files, next),
      listFiles: listBrowserFiles,
    }),
  });
  return (
    <SourceOptionRow
      state={fileOptionState(useSourceAvailability())}
      {...videoFileOption(hasContent)}
      refusal={useChannelLimitRefusal()}
      onClick={() => {
        closeSidePanel();
        void openFilePicker();
      }}
    />
  );
}
