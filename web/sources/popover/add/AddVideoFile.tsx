import { useChannelLimitRefusal } from "../../channels/useChannelLimitRefusal";
import { SourceOptionRow } from "../../rows/SourceOptionRow";
import { openUnless, videoFileOption } from "../../rows/sourceOptions";
import { closeSidePanel } from "../panels/sidePanel";
import type { AddEntryProps } from "./addEntry";
import { useVideoFilePicker } from "./useVideoFilePicker";

export function AddVideoFile({ hasContent, options }: AddEntryProps) {
  const { showVideoFile, videoFileDisabled } = options.sectionProps;
  const openFilePicker = useVideoFilePicker();
  const refusal = useChannelLimitRefusal();
  if (!showVideoFile) return null;
  return (
    <SourceOptionRow
      state={openUnless(videoFileDisabled)}
      {...videoFileOption(hasContent)}
      refusal={refusal}
      onClick={() => {
        closeSidePanel();
        void openFilePicker();
      }}
    />
  );
}
