import { Eye, Pause } from "lucide-react";
import { Button } from "../ui/Button";
import { Checkbox } from "../ui/Checkbox";
import { mergeClassNames } from "../ui/mergeClassNames";
import { Tooltip, TooltipContent, TooltipTrigger } from "../ui/Tooltip";

interface MirisPreviewControlsProps {
  renderEnabled: boolean;
  onToggleRender: () => void;
  /** Which preview it is, where the page could have two. */
  previewName?: string;
  /** Not for those who can't choose. */
  showSyncToggle: boolean;
  followShared: boolean;
  onFollowSharedChange: (followShared: boolean) => void;
  syncHint?: string;
  /** Stands under the box while it isn't ticked. */
  offText: string;
  showReset: boolean;
  onReset: () => void;
  isResetDisabled?: boolean;
  /** Of the buttons around the box. */
  buttonClassName?: string;
  className?: string;
}

/** A column of controls over a 3D scene. */
export function MirisPreviewControls({
  renderEnabled,
  onToggleRender,
  previewName = "preview",
  showSyncToggle,
  followShared,
  onFollowSharedChange,
  syncHint = "Follow the shared model rotation and 2D zoom. Turn off for a free local camera.",
  offText,
  showReset,
  onReset,
  isResetDisabled,
  className,
  buttonClassName,
}: MirisPreviewControlsProps) {
  const toggleName = `${renderEnabled ? "Pause" : "Show"} ${previewName}`;
  return (
    <div
      data-theme="dark"
      className={mergeClassNames(
        "absolute z-controls flex flex-col items-stretch rounded-md bg-glass p-0.5 text-ink",
        className,
      )}
    >
      <Hint text={toggleName}>
        <Button
          variant="ghost"
          size="xs"
          className={mergeClassNames(
            "justify-start font-normal aria-pressed:bg-transparent aria-pressed:hover:bg-hover",
            buttonClassName,
          )}
          aria-label={toggleName}
          aria-pressed={renderEnabled}
          onClick={onToggleRender}
        >
          {renderEnabled ? <Pause size={12} fill="currentColor" /> : <Eye size={12} />}
          {renderEnabled ? "Pause preview" : "Show preview"}
        </Button>
      </Hint>
      {showSyncToggle && (
        <Hint text={syncHint}>
          <div className="flex min-h-6 flex-col justify-center px-2">
            <Checkbox
              className="gap-1.5 text-body-xs"
              label="Sync perspective mode"
              checked={followShared}
              onChange={onFollowSharedChange}
            />
            {!followShared && <p className="pb-1 text-body-xs text-ink-muted">{offText}</p>}
          </div>
        </Hint>
      )}
      {showReset && (
        <Hint text="Reset model orientation and 2D zoom to the default framed view">
          <Button
            variant="ghost"
            size="xs"
            className={mergeClassNames("justify-start font-normal", buttonClassName)}
            aria-label="Reset perspective"
            disabled={isResetDisabled}
            onClick={onReset}
          >
            Reset
          </Button>
        </Hint>
      )}
    </div>
  );
}

function Hint({ text, children }: { text: string; children: React.ReactNode }) {
  return (
    <Tooltip>
      <TooltipTrigger asChild>{children}</TooltipTrigger>
      <TooltipContent side="left">{text}</TooltipContent>
    </Tooltip>
  );
}
