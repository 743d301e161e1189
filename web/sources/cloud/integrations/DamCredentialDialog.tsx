import { ExternalLink } from "lucide-react";
import { type ReactNode, useId } from "react";
import { Button } from "../../../ui/Button";
import { Dialog, DialogContent, DialogFooter, DialogHeader, DialogTitle } from "../../../ui/Dialog";
import { Input } from "../../../ui/Input";
import { Label } from "../../../ui/Label";
import { ProviderIcon } from "../../../ui/ProviderIcon";
import type { FlowPtForm, IconikForm } from "../connection/useDamCredentialForm";
import { openCredentialPage } from "./openCredentialPage";

export interface CredentialField<Name extends string> {
  name: Name;
  label: string;
  type?: "text" | "url" | "password";
  placeholder: string;
}

interface DamCredentialDialogProps<Form extends IconikForm | FlowPtForm> {
  damType: "iconik" | "flowpt";
  form: Form;
  title: string;
  /** What the presenter does at the provider, in order. */
  steps: readonly ReactNode[];
  linkLabel: string;
  fields: readonly CredentialField<keyof Form["values"] & string>[];
  onClose: () => void;
}

/** Connects a provider by pasted credentials, in a meeting. */
export function DamCredentialDialog<Form extends IconikForm | FlowPtForm>(
  props: DamCredentialDialogProps<Form>,
) {
  const { damType, form, title, steps, linkLabel, fields, onClose } = props;
  const id = useId();
  const values: Record<string, string> = form.values;
  const setField = form.setField as (name: string, value: string) => void;
  const keepWhileConnecting = (event: Event) => form.isConnecting && event.preventDefault();
  return (
    <Dialog open onOpenChange={(isOpen) => isOpen || form.isConnecting || onClose()}>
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
            <DialogTitle>{title}</DialogTitle>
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
          {fields.map(({ name, label, type = "text", placeholder }) => (
            <div key={name} className="flex flex-col gap-1.5">
              <Label htmlFor={`${id}-${name}`}>{label}</Label>
              <Input
                id={`${id}-${name}`}
                type={type}
                placeholder={placeholder}
                autoComplete="off"
                value={values[name] ?? ""}
                disabled={form.isConnecting}
                onChange={(event) => setField(name, event.target.value)}
              />
            </div>
          ))}
          <DialogFooter>
            <Button variant="outline" disabled={form.isConnecting} onClick={onClose}>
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
