import type { ReactNode } from "react";
import { Button } from "../../../ui/Button";
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from "../../../ui/Dialog";

interface PermissionsDialogShellProps {
  open: boolean;
  onOpenChange(isOpen: boolean): void;
  title: string;
  description: string;
  isLoading: boolean;
  isSaving: boolean;
  /** There is nothing to save yet. */
  saveDisabled: boolean;
  onCancel(): void;
  onSave(): void;
  children: ReactNode;
}

/** A dialog of permissions that hold only once they are saved. */
export function PermissionsDialogShell({
  open,
  onOpenChange,
  title,
  description,
  isLoading,
  isSaving,
  saveDisabled,
  onCancel,
  onSave,
  children,
}: PermissionsDialogShellProps) {
  const isUnsaved = !isLoading && !saveDisabled;
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent
        className="max-w-xl"
        // It would take away what has been chosen, also a press that is to close a list.
        onInteractOutside={(event) => isUnsaved && event.preventDefault()}
      >
        <DialogHeader>
          <DialogTitle>{title}</DialogTitle>
          <DialogDescription>{description}</DialogDescription>
        </DialogHeader>
        {children}
        <DialogFooter>
          <Button variant="outline" disabled={isLoading || isSaving} onClick={onCancel}>
            Cancel
          </Button>
          <Button disabled={!isUnsaved} loading={isSaving} onClick={onSave}>
            Save
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}
