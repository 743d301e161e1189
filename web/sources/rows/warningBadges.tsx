import { Badge } from "../../ui/Badge";
import { Tooltip, TooltipContent, TooltipTrigger } from "../../ui/Tooltip";
import { keyframeGapLabel } from "./readyItemText";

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

export function MissingEndBadge({ seconds }: { seconds: number }) {
  return (
    <Tooltip>
      <TooltipTrigger asChild>
        <Badge variant="warning">End missing</Badge>
      </TooltipTrigger>
      <TooltipContent side="bottom">
        Viewers don't see the last {Math.ceil(seconds)} seconds. Remove the file and add it again.
      </TooltipContent>
    </Tooltip>
  );
}

export function SeekingWarningBadge({ keyframeGapSec }: { keyframeGapSec: number }) {
  return (
    <Tooltip>
      <TooltipTrigger asChild>
        <Badge variant="warning">Seeking</Badge>
      </TooltipTrigger>
      <TooltipContent side="bottom">
        This file has very few keyframes (one every {keyframeGapLabel(keyframeGapSec)}). In real time, jumping
        ahead may show the wrong frame. Use Buffer mode to seek anywhere.
      </TooltipContent>
    </Tooltip>
  );
}
