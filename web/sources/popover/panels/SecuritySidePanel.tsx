import { useAtomValue } from "../../../stores/sharedStore";
import { SecurityPanel } from "../../security/SecurityPanel";
import { closeSidePanel, type SidePanelProps, showSidePanel, sidePanelAtom } from "./sidePanel";

/** For the shield that opens and closes it. */
export function useSecurityToggle() {
  const securityActive = useAtomValue(sidePanelAtom) === SecuritySidePanel;
  const onSecurity = () => (securityActive ? closeSidePanel() : showSidePanel(SecuritySidePanel));
  return { securityActive, onSecurity };
}

export function SecuritySidePanel({ onClose }: SidePanelProps) {
  return <SecurityPanel variant="meeting" onCollapse={onClose} showNextPresentationNote />;
}
