import { DRM_TURNS_ON_BUFFERING_NEXT_TEXT } from "../../policy/securityTexts";
import { ConfirmDialog } from "../../ui/ConfirmDialog";

interface ConfirmationProps {
  open: boolean;
  onOpenChange: (isOpen: boolean) => void;
  onConfirm: () => void;
}

interface TurnOnDialogProps extends ConfirmationProps {
  title: string;
  body: string;
}

/** A protection closes ways of presenting, so it is turned on only with consent. */
export function TurnOnDialog({ open, onOpenChange, onConfirm, title, body }: TurnOnDialogProps) {
  if (!open) return null;
  return (
    <ConfirmDialog
      config={{ title, body, confirmLabel: "Turn on", onConfirm }}
      onClose={() => onOpenChange(false)}
    />
  );
}

export function TurnOnDrmDialog({
  body = DRM_TURNS_ON_BUFFERING_NEXT_TEXT,
  ...rest
}: ConfirmationProps & { body?: string }) {
  return <TurnOnDialog title="Turn on DRM?" body={body} {...rest} />;
}
