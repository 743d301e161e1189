import { X } from "lucide-react";
import { useEffect, useRef } from "react";
import { isPresentationShownAtom, isPresentationUnderWayAtom } from "../../stores/presentation";
import { useAtomValue } from "../../stores/sharedStore";
import { IconButton } from "../../ui/IconButton";
import { KeptHeight } from "../../ui/keptPlaces";
import { PopoverClose, PopoverContent } from "../../ui/Popover";
import { usePointedAt } from "../../ui/usePointedAt";
import { useFrameInterval } from "../../webrtc/frames/useFrameInterval";
import { useReadyToPresentItems } from "../ready/useReadyToPresentItems";
import { NowPlaying } from "./NowPlaying";
import { PresentFooter } from "./PresentFooter";
import { SidePanelFrame } from "./panels/SidePanelFrame";
import { closeSidePanel } from "./panels/sidePanel";
import { PresentPreview } from "./preview/PresentPreview";
import { holdPreview } from "./preview/previewTransport";
import { ReadySection } from "./ReadySection";
import { SafariNotice } from "./SafariNotice";

/** The popover's content, in which a participant chooses what to present from the meeting's page. */
export function PresentPanel() {
  return (
    <PopoverContent
      side="top"
      align="end"
      alignOffset={-60}
      // Clear of the seek bar.
      sideOffset={30}
      aria-label="Present"
      onOpenAutoFocus={(event) => {
        // The keyboard would reach it only at the end of the page.
        if (!document.activeElement?.matches(":focus-visible")) event.preventDefault();
      }}
      onEscapeKeyDown={(event) => {
        // There it ends the search.
        if (event.target instanceof Element && event.target.matches("input[type=search]"))
          event.preventDefault();
      }}
      className="flex h-[calc(100dvh-120px)] max-h-180 w-auto overflow-hidden p-0 [@media(max-height:480px)]:h-(--radix-popover-content-available-height)"
    >
      <PresentContent />
      <SidePanelFrame />
    </PopoverContent>
  );
}

function PresentContent() {
  const videoRef = useRef<HTMLVideoElement>(null);
  const isPresenting = useAtomValue(isPresentationShownAtom);
  const isUnderWay = useAtomValue(isPresentationUnderWayAtom);
  const { getFrameIntervalSeconds } = useFrameInterval({ videoRef, videoReady: !isPresenting });
  const items = useReadyToPresentItems();
  const list = usePointedAt();
  useEffect(() => closeSidePanel, []);
  useEffect(() => {
    if (isPresenting) closeSidePanel();
  }, [isPresenting]);

  return (
    // On a low screen, header and footer would leave no room for the films.
    <div className="flex w-[min(360px,calc(100vw-16px))] shrink-0 flex-col [@media(max-height:480px)]:overflow-y-auto">
      <header className="flex h-12 shrink-0 items-center pr-2 pl-4">
        <h2 className="mr-auto text-h3">Present</h2>
        <PopoverClose asChild>
          <IconButton label="Close">
            <X size={16} />
          </IconButton>
        </PopoverClose>
      </header>
      <div className="min-h-0 flex-1 overflow-y-auto px-4 [@media(max-height:480px)]:flex-none [@media(max-height:480px)]:overflow-visible">
        {/* A film stands in "Now playing" before its preview goes. */}
        <KeptHeight isHeld={list.isPointedAt} mayGrow={!isUnderWay}>
          {!isPresenting && <PresentPreview videoRef={videoRef} getFrameSeconds={getFrameIntervalSeconds} />}
          <NowPlaying file={items.nowPlaying} />
        </KeptHeight>
        <SafariNotice />
        <ReadySection items={items} {...list} />
      </div>
      <footer className="p-4 [@media(max-height:480px)]:py-2">
        <PresentFooter holdPreview={() => holdPreview(videoRef.current, getFrameIntervalSeconds())} />
      </footer>
    </div>
  );
}
