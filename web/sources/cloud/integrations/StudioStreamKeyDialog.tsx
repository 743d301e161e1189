import { useId, useState } from "react";
import { Button } from "../../../ui/Button";
import { Dialog, DialogContent, DialogFooter, DialogHeader, DialogTitle } from "../../../ui/Dialog";
import { DialogKind, dialogs } from "../../../ui/dialogs";
import { Input } from "../../../ui/Input";
import { toast } from "../../../ui/toast";
import { useCopy } from "../../../ui/useCopy";
import { resetStudioStreamKey, useStudioStreamKey } from "./useStudioStreamKey";

interface StudioStreamKeyDialogProps {
  open: boolean;
  onOpenChange: (isOpen: boolean) => void;
  /** Called after the key was copied. @public */
  onCopyKey?: () => void;
  /** Called before the key is reset. @public */
  onResetKey?: () => void;
}

/** Shows the key that connects Tessavon Studio, in a meeting. */
export function StudioStreamKeyDialog(props: StudioStreamKeyDialogProps) {
  const { open, onOpenChange, onCopyKey, onResetKey } = props;
  const id = useId();
  const { streamKey, isLoading } = useStudioStreamKey();
  const [isResetting, setResetting] = useState(false);
  const { isCopied, copy } = useCopy();
  const isBusy = isLoading || isResetting;

  async function reset() {
    onResetKey?.();
    setResetting(true);
    try {
      await resetStudioStreamKey();
    } catch (error) {
      console.error("[StudioStreamKeyDialog] The stream key was not reset:", error);
      toast.error("Failed to reset stream key", "Please try again.");
    } finally {
      setResetting(false);
    }
  }

  const askToReset = () =>
    dialogs.open(DialogKind.Confirm, {
      title: "Reset the stream key?",
      body: "Tessavon Studio can't connect with the present key any more. Paste the new one there.",
      confirmLabel: "Reset",
      variant: "destructive",
      onConfirm: reset,
    });

  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent className="max-w-md" aria-describedby={`${id}-note`}>
        <DialogHeader>
          <DialogTitle>Tessavon Studio stream key</DialogTitle>
        </DialogHeader>
        <div>
          <Input
            readOnly
            aria-label="Stream key"
            value={isBusy ? "Loading..." : streamKey || "----"}
            onFocus={(event) => event.target.select()}
          />
          <p id={`${id}-note`} className="mt-2 text-body-sm text-ink-muted">
            Paste this key into Tessavon Studio.
          </p>
        </div>
        <DialogFooter>
          <Button variant="ghost" disabled={isBusy} className="sm:mr-auto" onClick={askToReset}>
            Reset
          </Button>
          <Button
            disabled={isBusy || !streamKey}
            onClick={() => void copy(streamKey).then((hasCopied) => hasCopied && onCopyKey?.())}
          >
            {isCopied ? "Copied!" : "Copy to clipboard"}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}
