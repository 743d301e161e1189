import { useState } from "react";
import { usePresenterPanelAccess } from "../session/usePresenterPanelAccess";

export type RoomPanel = "participants" | "files";

/** Which panel of the toolbar is open. */
export function useActivePanel() {
  const [activePanel, setActivePanel] = useState<RoomPanel | null>(null);
  const { canShowPanel } = usePresenterPanelAccess();
  // It goes together with its button, and a popover that is unmounted doesn't say that it has closed.
  if (activePanel === "files" && !canShowPanel) setActivePanel(null);
  return { activePanel, setActivePanel };
}
