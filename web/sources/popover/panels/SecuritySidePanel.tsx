import { mediaPackageChannelCountAtom } from "../../../ingest/channel/queue/mediaPackageState";
import { useAtomValue } from "../../../stores/sharedStore";
import { MEDIA_PACKAGE_FILE_LIMIT } from "../../../stores/uploadQueueState";
import { SecurityPanel } from "../../security/SecurityPanel";
import { closeSidePanel, type SidePanelProps, showSidePanel, sidePanelAtom } from "./sidePanel";

/** For the shield that opens and closes it. */
export function useSecurityToggle() {
  const isOpen = useAtomValue(sidePanelAtom) === SecuritySidePanel;
  const onClick = () => (isOpen ? closeSidePanel() : showSidePanel(SecuritySidePanel));
  return { isOpen, onClick };
}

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
