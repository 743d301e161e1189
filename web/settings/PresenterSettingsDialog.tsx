import { useState } from "react";
import { Dialog, DialogContent, DialogHeader, DialogTitle } from "../ui/Dialog";
import { SettingsForm, type SettingsFormProps } from "./SettingsForm";

interface PresenterSettingsDialogProps extends SettingsFormProps {
  open: boolean;
  onOpenChange: (isOpen: boolean) => void;
  /** The dialog closed without a Save. */
  onDismiss?: () => void;
}

export function PresenterSettingsDialog({
  open,
  onOpenChange,
  onDismiss,
  ...form
}: PresenterSettingsDialogProps) {
  /** A press outside would take away what has been chosen, also one that is to close a list. */
  const [isFilled, setFilled] = useState(false);
  const close = () => {
    setFilled(false);
    onOpenChange(false);
  };
  const dismiss = () => {
    onDismiss?.();
    close();
  };
  return (
    <Dialog open={open} onOpenChange={(isOpen) => !isOpen && dismiss()}>
      <DialogContent
        aria-describedby={undefined}
        className="max-w-xl"
        onInteractOutside={(event) => isFilled && event.preventDefault()}
      >
        <DialogHeader>
          <DialogTitle>Settings</DialogTitle>
        </DialogHeader>
        {/* It lives as long as the dialog is open, and its choices with it. */}
        <SettingsForm {...form} onChoose={() => setFilled(true)} onCancel={dismiss} onSaved={close} />
      </DialogContent>
    </Dialog>
  );
}
