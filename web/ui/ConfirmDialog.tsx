import { type KeyboardEvent, useRef, useState } from "react";
import { Button } from "./Button";
import { Checkbox } from "./Checkbox";
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from "./Dialog";
import type { ConfirmDialogConfig } from "./dialogs";
import { mayFocusAnswer } from "./heldSpace";
import { onFirstClick } from "./repeatedClicks";

const DOUBLE_CLICK_MS = 500;

interface ConfirmDialogProps {
  config: ConfirmDialogConfig;
  onClose: () => void;
}

/** The key that led to the question is often still down, and would answer it unread. */
function ignoreHeldPress(event: KeyboardEvent): void {
  if (event.repeat && (event.key === "Enter" || event.key === " ")) event.preventDefault();
}

export function ConfirmDialog({ config, onClose }: ConfirmDialogProps) {
  // A double click, or the dismissal that follows a confirm, must not answer twice.
  const answered = useRef<ConfirmDialogConfig | null>(null);
  const [isTicked, setTicked] = useState(false);
  const [openedAt] = useState(() => performance.now());
  const confirmButton = useRef<HTMLButtonElement>(null);
  const isDestructive = config.variant === "destructive";

  function answer(): boolean {
    if (answered.current === config) return false;
    answered.current = config;
    return true;
  }

  function cancel(act = config.onCancel) {
    if (!answer()) return;
    // First, so that the answer may open the next dialog.
    onClose();
    act?.();
  }

  async function confirm() {
    if (!answer()) return;
    if (isTicked) config.onDismiss?.();
    onClose();
    await config.onConfirm();
  }

  return (
    <Dialog open onOpenChange={(open) => !open && cancel()}>
      <DialogContent
        className="max-w-md"
        onOpenAutoFocus={(event) => {
          const isKeyboardUsed = mayFocusAnswer();
          if (isKeyboardUsed && isDestructive) return;
          event.preventDefault();
          const answer = isKeyboardUsed ? confirmButton.current : (event.currentTarget as HTMLElement);
          answer?.focus();
        }}
        onKeyDown={ignoreHeldPress}
        // The second half of a double click that led here would answer it unread, too. It is heard of late, with its click.
        onInteractOutside={(event) => {
          if (event.detail.originalEvent.timeStamp - openedAt < DOUBLE_CLICK_MS) event.preventDefault();
        }}
      >
        <DialogHeader>
          <DialogTitle>{config.title}</DialogTitle>
          <DialogDescription asChild>
            <div>{config.body}</div>
          </DialogDescription>
        </DialogHeader>
        {config.onDismiss && (
          <Checkbox
            label={config.dismissLabel ?? "Don't show this again"}
            checked={isTicked}
            onChange={(isNow) => {
              setTicked(isNow);
              if (isNow) config.onTick?.();
            }}
          />
        )}
        <DialogFooter>
          <Button variant="outline" onClick={onFirstClick(() => cancel(config.onDecline))}>
            {config.cancelLabel ?? "Cancel"}
          </Button>
          <Button
            ref={confirmButton}
            variant={isDestructive ? "destructive" : "primary"}
            onClick={onFirstClick(() => void confirm())}
          >
            {config.confirmLabel ?? "Continue"}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}
