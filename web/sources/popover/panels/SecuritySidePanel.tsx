import { SecurityPanel } from "../../security/SecurityPanel";
import type { SidePanelProps } from "./sidePanel";

export function SecuritySidePanel({ onClose }: SidePanelProps) {
  return <SecurityPanel variant="meeting" onCollapse={onClose} showNextPresentationNote />;
}
