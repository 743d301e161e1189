import { useAtomValue } from "../../../stores/sharedStore";
import { SecurityPanel } from "../../security/SecurityPanel";
import { closeSidePanel, type SidePanelProps, showSidePanel, sidePanelAtom } from "./sidePanel";

/** For the shield that opens and closes it. */
export function useSecurityToggle() {
  const isOpen = useAtomValue(sidePanelAtom) === SecuritySidePanel;
  const onClick = () => (isOpen ? closeSidePanel() : showSidePanel(SecuritySidePanel));
  return { isOpen, onClick };
}

export function SecuritySidePanel({ onClose }: SidePanelProps) {
  return <SecurityPanel variant="meeting" onCollapse={onClose} showNextPresentationNote />;
}
