import { ChevronLeft, PanelRightClose } from "lucide-react";
import type { ReactNode } from "react";
import { Button } from "../ui/Button";
import { IconButton } from "../ui/IconButton";
import { StreamFooter } from "./console/StreamFooter";

interface ConsolePanelFrameProps {
  /** Goes back to what the panel has replaced. */
  handleClose?: () => void;
  /** Takes the column away. */
  onCollapse?: () => void;
  /** Beside the button that collapses it. */
  title?: ReactNode;
  showFooter?: boolean;
  children: ReactNode;
}

/** A column of the console, with what leads out of it. */
export function ConsolePanelFrame({
  handleClose,
  onCollapse,
  title,
  showFooter = true,
  children,
}: ConsolePanelFrameProps) {
  const content = (
    <>
      {onCollapse ? (
        <header className="-ml-2 mb-1 flex h-8 shrink-0 items-center gap-1">
          <IconButton label="Collapse panel" onClick={onCollapse}>
            <PanelRightClose size={16} />
          </IconButton>
          {title}
        </header>
      ) : (
        handleClose && (
          <Button
            variant="ghost"
            size="sm"
            aria-label="Go back"
            className="-ml-2 mb-2 px-2"
            onClick={handleClose}
          >
            <ChevronLeft size={16} />
            Back
          </Button>
        )
      )}
      {children}
    </>
  );
  // Without the footer, the whole column scrolls.
  if (!showFooter) return content;
  return (
    <>
      {/* Its fading edges show that there is more; a scroll bar would take the rows' width. */}
      <div className="-mx-4 min-h-0 flex-1 overflow-y-auto px-4 pb-3 [scrollbar-width:none] [mask-image:linear-gradient(transparent,#000_6px,#000_calc(100%-12px),transparent)]">
        {content}
      </div>
      <StreamFooter />
    </>
  );
}
