import { type ReactNode, useState } from "react";
import { PanelWaiting, useOnDemand } from "../../ui/onDemand";
import { Popover, PopoverContent, PopoverTrigger } from "../../ui/Popover";

interface FileUploadSidebarProps {
  open: boolean;
  onOpenChange(isOpen: boolean): void;
  /** The button that opens it. */
  children: ReactNode;
}

const loadPanel = () => import("../../sources/popover/PresentPanel");

/** The popover for presenting. Its panel is loaded when somebody goes for the button. */
export function FileUploadSidebar({ open, onOpenChange, children }: FileUploadSidebarProps) {
  const [isWanted, setWanted] = useState(false);
  const { loaded, hasFailed } = useOnDemand(loadPanel, isWanted || open);
  return (
    <Popover open={open} onOpenChange={onOpenChange}>
      <PopoverTrigger
        asChild
        onPointerEnter={() => setWanted(true)}
        onPointerLeave={() => setWanted(false)}
        onFocus={() => setWanted(true)}
        onBlur={() => setWanted(false)}
      >
        {children}
      </PopoverTrigger>
      {loaded && <loaded.PresentPanel />}
      {hasFailed && (
        <PopoverContent side="top" aria-label="Present">
          <PanelWaiting hasFailed />
        </PopoverContent>
      )}
    </Popover>
  );
}
