import type { ReactNode } from "react";
import { Badge } from "../../ui/Badge";
import { Tooltip, TooltipContent, TooltipTrigger } from "../../ui/Tooltip";
import { keyframeGapLabel } from "./readyItemText";

function WarningBadge({ label, children }: { label: string; children: ReactNode }) {
  return (
    <Tooltip>
      <TooltipTrigger asChild>
        <Badge variant="warning">{label}</Badge>
      </TooltipTrigger>
      <TooltipContent side="bottom">{children}</TooltipContent>
    </Tooltip>
  );
}

export const ColourWarningBadge = ({ detail }: { detail: string }) => (
  <WarningBadge label="Colour">{detail}</WarningBadge>
);

export const MissingEndBadge = ({ seconds }: { seconds: number }) => (
  <WarningBadge label="End missing">
    Viewers don't see the last {Math.ceil(seconds)} seconds. Remove the file and add it again.
  </WarningBadge>
);

export const SeekingWarningBadge = ({ keyframeGapSec }: { keyframeGapSec: number }) => (
  <WarningBadge label="Seeking">
    This file has very few keyframes (one every {keyframeGapLabel(keyframeGapSec)}). In real time, jumping
    ahead may show the wrong frame. Use Buffer mode to seek anywhere.
  </WarningBadge>
);
