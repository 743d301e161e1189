import { type ReactNode, useId } from "react";
import type { FlowPtForm, IconikForm } from "../../sources/cloud/connection/useDamCredentialForm";
import { openCredentialPage } from "../../sources/cloud/integrations/openCredentialPage";
import { Button } from "../../ui/Button";
import { Input } from "../../ui/Input";
import { Label } from "../../ui/Label";

interface IntegrationConnectFormProps {
  title: string;
  logo: ReactNode;
  instructions: ReactNode;
  children: ReactNode;
  onSubmit: () => void;
  submitLabel: string;
  submitPendingLabel?: string;
  isSubmitting?: boolean;
  submitDisabled?: boolean;
}

/** Connects an application from the console's right column. */
export function IntegrationConnectForm(props: IntegrationConnectFormProps) {
  const { title, logo, instructions, children, submitLabel, submitPendingLabel = "Connecting..." } = props;
  const { isSubmitting = false, submitDisabled = false } = props;
  return (
    <form
      aria-label={title}
      className="flex max-w-78 flex-col gap-4"
      onSubmit={(event) => {
        event.preventDefault();
        if (!isSubmitting && !submitDisabled) props.onSubmit();
      }}
    >
      <header className="flex items-center gap-2 pt-1">
        {logo}
        <h3 className="text-overline text-ink-muted uppercase">{title}</h3>
      </header>
      {instructions}
      {children}
      <Button type="submit" loading={isSubmitting} disabled={submitDisabled} className="mt-1 w-full">
        {isSubmitting ? submitPendingLabel : submitLabel}
      </Button>
    </form>
  );
}

interface ConnectInstructionsProps {
  heading: string;
  note?: string;
  children: ReactNode;
}

export function ConnectInstructions({ heading, note, children }: ConnectInstructionsProps) {
  return (
    <div className="text-body-sm">
      <h4 className="text-body-md font-medium">{heading}</h4>
      <p className="mt-1 text-ink-muted [&_strong]:font-medium [&_strong]:text-ink">{children}</p>
      {note && <p className="mt-2 text-ink-muted">{note}</p>}
    </div>
  );
}

/** Named in the instructions: opens the page on which an administrator makes the credentials. */
export function CredentialPageLink(props: { damType: "iconik" | "flowpt"; children: string }) {
  return (
    <button
      type="button"
      className="font-medium text-accent hover:underline"
      onClick={() => void openCredentialPage(props.damType)}
    >
      {props.children}
    </button>
  );
}

interface CredentialFieldProps<Form extends IconikForm | FlowPtForm> {
  form: Form;
  name: keyof Form["values"] & string;
  label: string;
  type?: "text" | "url" | "password";
  placeholder: string;
}

export function CredentialField<Form extends IconikForm | FlowPtForm>(props: CredentialFieldProps<Form>) {
  const { form, name, label, type = "text", placeholder } = props;
  const id = useId();
  const values: Record<string, string> = form.values;
  const setField = form.setField as (name: string, value: string) => void;
  return (
    <div className="flex flex-col gap-1.5">
      <Label htmlFor={id} className="text-body-sm text-ink-muted">
        {label}
      </Label>
      <Input
        id={id}
        type={type}
        placeholder={placeholder}
        autoComplete={type === "url" ? undefined : "off"}
        value={values[name] ?? ""}
        disabled={form.isConnecting}
        onChange={(event) => setField(name, event.target.value)}
      />
    </div>
  );
}
