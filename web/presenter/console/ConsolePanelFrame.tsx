import { ChevronLeft } from "lucide-react";
import type { ReactNode } from "react";
import { Button } from "../../ui/Button";

/** Takes the place of the source list, with the way back to it. */
export function ConsolePanelFrame({ onBack, children }: { onBack: () => void; children: ReactNode }) {
  return (
    <div className="flex flex-col gap-2">
      <Button
        variant="ghost"
        size="sm"
        aria-label="Go back"
        className="-ml-2 self-start px-2"
        onClick={onBack}
      >
        <ChevronLeft size={16} />
        Back
      </Button>
      {children}
    </div>
  );
}
