import type { ReactNode } from "react";
import { Button } from "../../ui/Button";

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
