import { ExternalLink } from "lucide-react";
import type { CredentialProvider } from "../../../stores/cloudProviders";
import { Button } from "../../../ui/Button";
import { Dialog, DialogContent, DialogFooter, DialogHeader, DialogTitle } from "../../../ui/Dialog";
import { ProviderIcon } from "../../../ui/ProviderIcon";
import {
  type CredentialForm,
  useFlowPtCredentialForm,
  useIconikCredentialForm,
} from "../connection/useDamCredentialForm";
import type { ConnectFormProps } from "../ProviderPanel";
import { CredentialFields } from "./CredentialFields";
import { CREDENTIAL_TEXTS, credentialTitle } from "./credentialTexts";
import { openCredentialPage } from "./openCredentialPage";

interface ConnectDialogProps {
  open: boolean;
  onOpenChange: (isOpen: boolean) => void;
  onConnected: () => void;
}

export function IconikConnectDialog({ onConnected, ...props }: ConnectDialogProps) {
  return <DamCredentialDialog damType="iconik" form={useIconikCredentialForm(onConnected)} {...props} />;
}

export function FlowPtConnectDialog({ onConnected, ...props }: ConnectDialogProps) {
  return <DamCredentialDialog damType="flowpt" form={useFlowPtCredentialForm(onConnected)} {...props} />;
}

const CONNECT_DIALOGS = { iconik: IconikConnectDialog, flowpt: FlowPtConnectDialog };

/** For as long as it is shown. */
export function ConnectDialog({ damType, onClose, onConnected }: ConnectFormProps) {
  const Dialog = CONNECT_DIALOGS[damType];
  return <Dialog open onOpenChange={(isOpen) => isOpen || onClose()} onConnected={onConnected} />;
}

interface DamCredentialDialogProps extends Omit<ConnectDialogProps, "onConnected"> {
  damType: CredentialProvider;
  form: CredentialForm;
}

/** Connects a provider by pasted credentials, in a meeting. */
function DamCredentialDialog({ damType, form, open, onOpenChange }: DamCredentialDialogProps) {
  const { steps, linkLabel, fields } = CREDENTIAL_TEXTS[damType].meeting;
  const keepWhileConnecting = (event: Event) => form.isConnecting && event.preventDefault();
  const change = (isOpen: boolean) => {
    if (form.isConnecting) return;
    form.reset();
    onOpenChange(isOpen);
  };
  return (
    <Dialog open={open} onOpenChange={change}>
      <DialogContent
        hideCloseButton
        className="max-w-md"
        aria-describedby={undefined}
        onEscapeKeyDown={keepWhileConnecting}
        onInteractOutside={keepWhileConnecting}
      >
        <form
          className="flex flex-col gap-5"
          onSubmit={(event) => {
            event.preventDefault();
            void form.submit();
          }}
        >
          <DialogHeader className="flex-row items-center gap-3">
            <ProviderIcon provider={damType} size={48} />
            <DialogTitle>{credentialTitle(damType)}</DialogTitle>
          </DialogHeader>
          <div className="rounded-md border border-line p-4">
            <ol className="list-decimal space-y-1.5 pl-4 text-body-sm text-ink-muted marker:tabular-nums [&_strong]:font-medium [&_strong]:text-ink">
              {steps.map((step, index) => (
                // biome-ignore lint/suspicious/noArrayIndexKey: the steps never change
                <li key={index}>{step}</li>
              ))}
            </ol>
            <Button
              variant="ghost"
              size="sm"
              className="mt-2 -ml-3 text-accent"
              onClick={() => void openCredentialPage(damType)}
            >
              {linkLabel}
              <ExternalLink size={14} aria-hidden />
            </Button>
          </div>
          <CredentialFields form={form} fields={fields} />
          <DialogFooter>
            <Button variant="outline" disabled={form.isConnecting} onClick={() => change(false)}>
              Cancel
            </Button>
            <Button type="submit" loading={form.isConnecting} disabled={!form.isComplete}>
              {form.isConnecting ? "Connecting..." : "Continue"}
            </Button>
          </DialogFooter>
        </form>
      </DialogContent>
    </Dialog>
  );
}
