import { useEffect } from "react";
import { getDesktopBridge } from "../../platform/getDesktopBridge";
import { integrationPanelAtom, mainWindowCollapsedAtom } from "../../stores/consoleState";
import { sharedStore, useAtomValue } from "../../stores/sharedStore";
import { IntegrationPanel } from "../../stores/vocabulary";

function resizeWindow(isCollapsed: boolean): void {
  getDesktopBridge()
    ?.setMainWindowCollapsed(isCollapsed)
    .catch((error: unknown) => console.warn("[DesktopContent] The window was not resized:", error));
}

/** Keeps the window as wide as what it shows; other pages need the whole width. */
export function useCollapsibleWindow(): boolean {
  const isCollapsed = useAtomValue(mainWindowCollapsedAtom);
  const rightPanelType = useAtomValue(integrationPanelAtom);

  useEffect(() => {
    sharedStore.set(integrationPanelAtom, IntegrationPanel.Default);
    return () => {
      if (!sharedStore.get(mainWindowCollapsedAtom)) return;
      sharedStore.set(mainWindowCollapsedAtom, false);
      resizeWindow(false);
    };
  }, []);
  useEffect(() => {
    if (rightPanelType !== IntegrationPanel.Default) sharedStore.set(mainWindowCollapsedAtom, false);
  }, [rightPanelType]);
  useEffect(() => resizeWindow(isCollapsed), [isCollapsed]);

  return isCollapsed;
}
