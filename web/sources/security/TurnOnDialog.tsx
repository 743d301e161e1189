import { TURNS_OFF_FORENSIC_TEXT } from "../../policy/securityTexts";
import { useProtectionToggles } from "../../policy/useProtection";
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

export function TurnOnDrmDialog({ body, ...rest }: ConfirmationProps & { body: string }) {
  const { forensic } = useProtectionToggles();
  const text = forensic ? `${body} ${TURNS_OFF_FORENSIC_TEXT}` : body;
  return <TurnOnDialog title="Turn on DRM?" body={text} {...rest} />;
}
