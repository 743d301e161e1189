import { X } from "lucide-react";
import type { ComponentProps, ReactNode } from "react";
import type { SelectedSource } from "../../stores/selectedSource";
import { IconButton } from "../../ui/IconButton";
import { ListRow } from "../../ui/ListRow";

/** How each kind of source is shown while it is selected. */
export interface SelectedRowProps {
  source: SelectedSource;
  /** Why it can't be presented next. */
  obstacle: string | undefined;
  onClearSource: () => void;
}

interface SelectedListRowProps
  extends Pick<SelectedRowProps, "onClearSource">,
    Pick<ComponentProps<typeof ListRow>, "tile" | "name" | "more"> {
  removeLabel: string;
  badge?: ReactNode;
}

export function SelectedRow({ removeLabel, onClearSource, badge, ...texts }: SelectedListRowProps) {
  return (
    <ListRow
      current
      {...texts}
      actions={
        <>
          {badge}
          <IconButton label={removeLabel} onClick={onClearSource}>
            <X size={16} />
          </IconButton>
        </>
      }
    />
  );
}
