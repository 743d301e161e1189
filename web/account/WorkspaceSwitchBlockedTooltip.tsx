import { Info } from "lucide-react";
import type { ReactNode } from "react";
import { Tooltip, TooltipContent, TooltipDescription, TooltipTitle, TooltipTrigger } from "../ui/Tooltip";

interface WorkspaceSwitchBlockedTooltipProps {
  wrapperClassName?: string;
  children: ReactNode;
}

/** A disabled control raises no pointer events, so the element around it opens the explanation. */
export function WorkspaceSwitchBlockedTooltip({
  wrapperClassName,
  children,
}: WorkspaceSwitchBlockedTooltipProps) {
  return (
    <Tooltip>
      <TooltipTrigger asChild>
        <span className={wrapperClassName}>{children}</span>
      </TooltipTrigger>
      <TooltipContent side="bottom" className="flex gap-2">
        <Info size={14} className="mt-0.5 shrink-0 text-ink-muted" />
        <div>
          <TooltipTitle>Not available</TooltipTitle>
          <TooltipDescription>Switching workspace isn't available while you're presenting</TooltipDescription>
        </div>
      </TooltipContent>
    </Tooltip>
  );
}
