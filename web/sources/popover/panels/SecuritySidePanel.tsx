import { mediaPackageChannelCountAtom } from "../../../ingest/channel/queue/mediaPackageState";
import { useAtomValue } from "../../../stores/sharedStore";
import { MEDIA_PACKAGE_FILE_LIMIT } from "../../../stores/uploadQueueState";
import { SecurityPanel } from "../../security/SecurityPanel";
import type { SidePanelProps } from "./sidePanel";

export function SecuritySidePanel({ onClose }: SidePanelProps) {
  const isAtCap = (useAtomValue(mediaPackageChannelCountAtom) ?? 0) >= MEDIA_PACKAGE_FILE_LIMIT;
  return (
    <SecurityPanel
      variant="meeting"
      onCollapse={onClose}
      showNextPresentationNote
      isAtChannelLimit={isAtCap}
    />
  );
}
