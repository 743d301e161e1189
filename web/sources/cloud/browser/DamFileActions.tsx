import { Check, Plus, X } from "lucide-react";
import { useState } from "react";
import { MEDIA_PACKAGE_FILE_LIMIT } from "../../../stores/uploadQueueState";
import { Badge } from "../../../ui/Badge";
import { IconButton } from "../../../ui/IconButton";
import { onFirstClick } from "../../../ui/repeatedClicks";
import { Spinner } from "../../../ui/Spinner";
import {
  Tooltip,
  TooltipContent,
  TooltipDescription,
  TooltipTitle,
  TooltipTrigger,
} from "../../../ui/Tooltip";
import type { DamFileState } from "./damFileState";

interface DamFileActionsProps {
  name: string;
  state: DamFileState;
  /** All channels are taken: nothing more can be prepared. */
  isQueueFull: boolean;
  onPrepare: () => void;
  onCancel: () => Promise<void>;
}

/** What can be done with a file now; at most one thing. */
export function DamFileActions({ name, state, isQueueFull, onPrepare, onCancel }: DamFileActionsProps) {
  switch (state.kind) {
    case "live":
      return <Badge className="bg-live text-overline text-on-live uppercase">Live</Badge>;
    case "prepared":
      return (
        <span
          role="img"
          aria-label="Already added"
          title="Already added to Ready to present"
          className="grid w-8 shrink-0 place-items-center text-success"
        >
          <Check size={16} aria-hidden />
        </span>
      );
    case "preparing":
      return <CancelButton name={name} onCancel={onCancel} />;
    case "available":
      return <PrepareFileButton name={name} isQueueFull={isQueueFull} onPrepare={onPrepare} />;
  }
}

/** While the pointer is on the row. Fingers don't hover. */
const SHOWN_WITH_ROW =
  "not-any-pointer-coarse:opacity-0 not-any-pointer-coarse:focus-visible:opacity-100 not-any-pointer-coarse:group-hover/row:opacity-100";

function CancelButton({ name, onCancel }: { name: string; onCancel: () => Promise<void> }) {
  const [isCancelling, setCancelling] = useState(false);
  return (
    <IconButton
      label={`Cancel preparing ${name}`}
      title="Cancel"
      disabled={isCancelling}
      className={isCancelling ? undefined : SHOWN_WITH_ROW}
      onClick={onFirstClick(() => {
        setCancelling(true);
        void onCancel().finally(() => setCancelling(false));
      })}
    >
      {isCancelling ? <Spinner size={16} aria-hidden /> : <X size={16} />}
    </IconButton>
  );
}

type PrepareFileButtonProps = Pick<DamFileActionsProps, "name" | "isQueueFull" | "onPrepare">;

function PrepareFileButton({ name, isQueueFull, onPrepare }: PrepareFileButtonProps) {
  const label = `Prepare ${name}`;
  if (!isQueueFull) {
    return (
      <IconButton label={label} title="Prepare file" onClick={onFirstClick(onPrepare)}>
        <Plus size={16} />
      </IconButton>
    );
  }
  return (
    <Tooltip>
      <TooltipTrigger asChild>
        <IconButton label={label} title={undefined} aria-disabled>
          <Plus size={16} />
        </IconButton>
      </TooltipTrigger>
      <TooltipContent>
        <TooltipTitle>Your queue is full</TooltipTitle>
        <TooltipDescription>
          Maximum {MEDIA_PACKAGE_FILE_LIMIT} files reached across local upload and cloud storage. Remove a
          file to continue.
        </TooltipDescription>
      </TooltipContent>
    </Tooltip>
  );
}
