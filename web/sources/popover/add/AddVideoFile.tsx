import { FileVideo } from "lucide-react";
import { fileOptionState } from "../../../policy/fileOption";
import { useSourceAvailability } from "../../../policy/useSourceAvailability";
import { useLocalFileSelect } from "../../files/useLocalFileSelect";
import { addBrowserFiles } from "../../presenting/browserFiles";
import { SourceOptionRow } from "../../rows/SourceOptionRow";
import { closeSidePanel } from "../panels/sidePanel";
import type { AddEntryProps } from "./addEntry";

export function AddVideoFile({ hasContent }: AddEntryProps) {
  const { openFilePicker } = useLocalFileSelect({
    source: "meeting-room-add-video",
    onFilesSelected: addBrowserFiles,
  });
  return (
    <SourceOptionRow
      state={fileOptionState(useSourceAvailability())}
      icon={<FileVideo size={16} aria-hidden />}
      title={hasContent ? "Add video file" : "Present video file"}
      subtitle="Select any .mp4 or WebM"
      onClick={() => {
        closeSidePanel();
        void openFilePicker();
      }}
    />
  );
}
