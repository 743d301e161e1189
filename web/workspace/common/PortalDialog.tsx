import { type ReactNode, useState } from "react";
import { Button } from "../../ui/Button";
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from "../../ui/Dialog";
import { mergeClassNames } from "../../ui/mergeClassNames";

interface PortalDialogProps {
  title: string;
  description?: ReactNode;
  className?: string;
  /** A press outside would take away what has been filled in. */
  isFilled?: boolean;
  onClose: () => void;
  children: ReactNode;
}

/** Mounted only while it is open, so that every opening starts from a fresh state. */
export function PortalDialog(props: PortalDialogProps) {
  const { title, description, className, isFilled = false, onClose, children } = props;
  return (
    <Dialog open onOpenChange={(isOpen) => !isOpen && onClose()}>
      <DialogContent
        className={mergeClassNames("grid-cols-1", className)}
        onInteractOutside={(event) => isFilled && event.preventDefault()}
        {...(!description && { "aria-describedby": undefined })}
      >
        <DialogHeader>
          <DialogTitle className="wrap-anywhere">{title}</DialogTitle>
          {description && (
            <DialogDescription asChild>
              <div className="flex flex-col gap-3 wrap-anywhere">{description}</div>
            </DialogDescription>
          )}
        </DialogHeader>
        {children}
      </DialogContent>
    </Dialog>
  );
}

interface ConfirmRequestDialogProps {
  title: string;
  confirmLabel: string;
  /** Sends the request, and closes the dialog when that is due. */
  onConfirm: () => Promise<unknown>;
  onClose: () => void;
  children: ReactNode;
}

export function ConfirmRequestDialog(props: ConfirmRequestDialogProps) {
  const { title, confirmLabel, onConfirm, onClose, children } = props;
  // A mutation's own flag comes a moment after the click, and a double click would send the request twice.
  const [isBusy, setBusy] = useState(false);
  const confirm = () => {
    setBusy(true);
    void onConfirm().finally(() => setBusy(false));
  };
  return (
    <PortalDialog title={title} description={children} className="max-w-md" onClose={onClose}>
      <DialogFooter>
        <Button variant="outline" onClick={onClose}>
          Cancel
        </Button>
        <Button loading={isBusy} onClick={confirm}>
          {confirmLabel}
        </Button>
      </DialogFooter>
    </PortalDialog>
  );
}
