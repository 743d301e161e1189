import type { ComponentType } from "react";
import { atom, sharedStore } from "../../../stores/sharedStore";

/** Slides in beside the popover. */
export interface SidePanelProps {
  onClose: () => void;
}

export type SidePanel = ComponentType<SidePanelProps>;

const shownAtom = atom<{ Panel: SidePanel | null }>({ Panel: null });

export const sidePanelAtom = atom((get) => get(shownAtom).Panel);

export const showSidePanel = (Panel: SidePanel | null): void => sharedStore.set(shownAtom, { Panel });
export const closeSidePanel = (): void => showSidePanel(null);
