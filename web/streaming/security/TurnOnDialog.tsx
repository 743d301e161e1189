import { DRM_TURNS_ON_BUFFERING_NEXT_TEXT } from "../../policy/securityTexts";
import { Button } from "../../ui/Button";
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from "../../ui/Dialog";

interface ConfirmationProps {
  open: boolean;
  onOpenChange: (isOpen: boolean) => void;
  onConfirm: () => void;
  className?: string;
  overlayClassName?: string;
}

interface TurnOnDialogProps extends ConfirmationProps {
  title: string;
  body: string;
}

/** A protection closes ways of presenting, so it is turned on only with consent. */
export function TurnOnDialog({
  open,
  onOpenChange,
  onConfirm,
  title,
  body,
  className,
  overlayClassName,
}: TurnOnDialogProps) {
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent className={className ?? "max-w-md"} overlayClassName={overlayClassName}>
        <DialogHeader>
          <DialogTitle>{title}</DialogTitle>
          <DialogDescription>{body}</DialogDescription>
        </DialogHeader>
        <DialogFooter>
          <Button variant="outline" onClick={() => onOpenChange(false)}>
            Cancel
          </Button>
          <Button
            onClick={() => {
              onOpenChange(false);
              onConfirm();
            }}
          >
            Turn on
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}

export function TurnOnDrmDialog({
  body = DRM_TURNS_ON_BUFFERING_NEXT_TEXT,
  ...rest
}: ConfirmationProps & { body?: string }) {
  return <TurnOnDialog title="Turn on DRM?" body={body} {...rest} />;
}
