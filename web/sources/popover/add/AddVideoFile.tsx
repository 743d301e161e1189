import { fileOptionState } from "../../../policy/fileOption";
import { useSourceAvailability } from "../../../policy/useSourceAvailability";
import { useChannelLimitRefusal } from "../../channels/useChannelLimitRefusal";
import { SourceOptionRow } from "../../rows/SourceOptionRow";
import { videoFileOption } from "../../rows/sourceOptions";
import { closeSidePanel } from "../panels/sidePanel";
import type { AddEntryProps } from "./addEntry";
import { useVideoFilePicker } from "./useVideoFilePicker";

export function AddVideoFile({ hasContent }: AddEntryProps) {
  const openFilePicker = useVideoFilePicker();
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
