import { atom } from "./sharedStore";
import { IntegrationPanel } from "./vocabulary";

export const integrationPanelAtom = atom<IntegrationPanel>(IntegrationPanel.Default);

/** The desktop console's main window is in its compact form. */
export const mainWindowCollapsedAtom = atom(false);
