import { Info } from "lucide-react";
import { type ReactNode, useState } from "react";
import { mergeClassNames } from "./mergeClassNames";
import { Tooltip, TooltipContent, TooltipDescription, TooltipTitle, TooltipTrigger } from "./Tooltip";

interface InfoTooltipProps {
  title: string;
  description?: ReactNode;
  /** Of the icon; the title, unless given. */
  label?: string;
  className?: string;
}

export function InfoTooltip({ title, description, label = title, className }: InfoTooltipProps) {
  const [open, setOpen] = useState(false);
  return (
    <Tooltip open={open} onOpenChange={setOpen}>
      <TooltipTrigger
        type="button"
        aria-label={label}
        className={mergeClassNames(
          "relative inline-flex rounded-full text-ink-muted before:absolute before:-inset-1.5 hover:text-ink",
          className,
        )}
        onClick={(event) => {
          // A press closes tooltips; a finger has no other way to open this one.
          event.preventDefault();
          event.stopPropagation();
          setOpen(true);
        }}
      >
        <Info size={12} />
      </TooltipTrigger>
      <TooltipContent side="top" className="max-w-[220px]">
        <TooltipTitle>{title}</TooltipTitle>
        {description && <TooltipDescription>{description}</TooltipDescription>}
      </TooltipContent>
    </Tooltip>
  );
}
