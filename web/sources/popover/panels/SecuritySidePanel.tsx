import { mediaPackageChannelCountAtom } from "../../../ingest/channel/queue/mediaPackageState";
import { useAtomValue } from "../../../stores/sharedStore";
import { MEDIA_PACKAGE_FILE_LIMIT } from "../../../stores/uploadQueueState";
import { SecurityPanel } from "../../security/SecurityPanel";
import { closeSidePanel, type SidePanelProps, showSidePanel, sidePanelAtom } from "./sidePanel";

/** For the shield that opens and closes it. */
export function useSecurityToggle() {
  const securityActive = useAtomValue(sidePanelAtom) === SecuritySidePanel;
  const onSecurity = () => (securityActive ? closeSidePanel() : showSidePanel(SecuritySidePanel));
  return { securityActive, onSecurity };
}

export function SecuritySidePanel({ onClose }: SidePanelProps) {
  const atMpCap = (useAtomValue(mediaPackageChannelCountAtom) ?? 0) >= MEDIA_PACKAGE_FILE_LIMIT;
  return <SecurityPanel variant="meeting" onCollapse={onClose} showNextPresentationNote atMpCap={atMpCap} />;
}
