import { X } from "lucide-react";
import { type ReactNode, useEffect, useRef } from "react";
import { useBufferPreferencesSync } from "../../policy/useBufferPreferencesSync";
import { useAtomValue } from "../../stores/sharedStore";
import { IconButton } from "../../ui/IconButton";
import { Popover, PopoverClose, PopoverContent, PopoverTrigger } from "../../ui/Popover";
import { isPresentingHereAtom } from "../presenting/presenting";
import { useReadyToPresentItems } from "../ready/useReadyToPresentItems";
import { NowPlaying } from "./NowPlaying";
import { PresentFooter } from "./PresentFooter";
import { closeSidePanel, sidePanelAtom } from "./panels/sidePanel";
import { PresentPreview } from "./preview/PresentPreview";
import { ReadySection } from "./ReadySection";

interface FileUploadSidebarProps {
  open: boolean;
  onOpenChange: (isOpen: boolean) => void;
  /** The button that opens it. */
  children: ReactNode;
}

/** The panel in which a participant chooses what to present from the meeting's page. */
export function FileUploadSidebar({ open, onOpenChange, children }: FileUploadSidebarProps) {
  return (
    <Popover open={open} onOpenChange={onOpenChange}>
      <PopoverTrigger asChild>{children}</PopoverTrigger>
      <PopoverContent
        side="top"
        align="end"
        alignOffset={-60}
        // Clear of the seek bar.
        sideOffset={30}
        aria-label="Present"
        onOpenAutoFocus={(event) => {
          // The keyboard has no other way in: its next step outside would close the panel.
          if (!document.activeElement?.matches(":focus-visible")) event.preventDefault();
        }}
        className="flex h-[calc(100dvh-120px)] max-h-180 w-auto p-0"
      >
        <PresentContent />
        <SidePanelFrame />
      </PopoverContent>
    </Popover>
  );
}

function PresentContent() {
  const videoRef = useRef<HTMLVideoElement>(null);
  const isPresenting = useAtomValue(isPresentingHereAtom);
  const items = useReadyToPresentItems();
  useBufferPreferencesSync();
  useEffect(() => closeSidePanel, []);
  useEffect(() => {
    if (isPresenting) closeSidePanel();
  }, [isPresenting]);

  return (
    <div className="flex w-[min(360px,calc(100vw-16px))] shrink-0 flex-col">
      <header className="flex h-12 shrink-0 items-center pr-2 pl-4">
        <h2 className="mr-auto text-h3">Present</h2>
        <PopoverClose asChild>
          <IconButton label="Close">
            <X size={16} />
          </IconButton>
        </PopoverClose>
      </header>
      <div className="min-h-0 flex-1 overflow-y-auto px-4">
        {!isPresenting && <PresentPreview videoRef={videoRef} />}
        <NowPlaying file={items.nowPlaying} />
        <ReadySection items={items} />
      </div>
      <footer className="p-4">
        <PresentFooter videoRef={videoRef} />
      </footer>
    </div>
  );
}

function SidePanelFrame() {
  const Panel = useAtomValue(sidePanelAtom);
  return (
    Panel && (
      <aside className="w-90 overflow-y-auto rounded-r-lg border-l border-line bg-panel px-4 py-2">
        <Panel onClose={closeSidePanel} />
      </aside>
    )
  );
}
