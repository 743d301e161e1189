import { Badge } from "../../ui/Badge";
import { Tooltip, TooltipContent, TooltipTrigger } from "../../ui/Tooltip";

export function ColourWarningBadge({ detail }: { detail?: string }) {
  const badge = <Badge variant="warning">Colour</Badge>;
  if (!detail) return badge;
  return (
    <Tooltip>
      <TooltipTrigger asChild>{badge}</TooltipTrigger>
      <TooltipContent side="bottom">{detail}</TooltipContent>
    </Tooltip>
  );
}
