import { Info } from "lucide-react";
import type { ComponentProps } from "react";
import { mergeClassNames } from "../../ui/mergeClassNames";
import { Popover, PopoverContent, PopoverTrigger } from "../../ui/Popover";

interface InfoPopoverProps
  extends Pick<ComponentProps<typeof PopoverContent>, "side" | "align" | "className"> {
  label: string;
  text: string;
  /** Breaks the text early. Otherwise it takes the width that there is. */
  isNarrow?: boolean;
}

export function InfoPopover({ label, text, isNarrow, className, ...placement }: InfoPopoverProps) {
  return (
    <Popover>
      <PopoverTrigger
        aria-label={`More info about ${label}`}
        className="relative inline-flex shrink-0 rounded-full text-ink-muted transition-colors before:absolute before:-inset-1.5 hover:text-ink aria-expanded:text-ink"
      >
        <Info size={14} />
      </PopoverTrigger>
      <PopoverContent
        sideOffset={6}
        className={mergeClassNames(
          "w-auto px-3 py-2 text-body-sm",
          isNarrow ? "max-w-64" : "max-w-(--radix-popover-content-available-width)",
          className,
        )}
        {...placement}
      >
        {text}
      </PopoverContent>
    </Popover>
  );
}
