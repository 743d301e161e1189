import type { ReactNode } from "react";
import { MEDIA_PACKAGE_FILE_LIMIT } from "../../stores/uploadQueueState";
import { ListRow, ListTile } from "../../ui/ListRow";
import { Tooltip, TooltipContent, TooltipDescription, TooltipTitle, TooltipTrigger } from "../../ui/Tooltip";

export const LIMIT_NOTE = {
  title: `Load up to ${MEDIA_PACKAGE_FILE_LIMIT} items to present`,
  description: "Add files or app windows to preview and present",
};

interface SourceLimitRowProps {
  icon: ReactNode;
  title: string;
  subtitle: string;
}

/** A way to add something, while every channel is taken. */
export function SourceLimitRow({ icon, title, subtitle }: SourceLimitRowProps) {
  return (
    <Tooltip>
      <TooltipTrigger asChild>
        <div aria-disabled>
          <ListRow tile={<ListTile>{icon}</ListTile>} name={title} more={subtitle} disabled />
        </div>
      </TooltipTrigger>
      <TooltipContent>
        <TooltipTitle>{LIMIT_NOTE.title}</TooltipTitle>
        <TooltipDescription>{LIMIT_NOTE.description}</TooltipDescription>
      </TooltipContent>
    </Tooltip>
  );
}
