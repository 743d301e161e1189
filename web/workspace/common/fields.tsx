import { type ComponentProps, type ReactNode, useEffect, useId, useState } from "react";
import { InputGroup, InputGroupAddon, InputGroupInput } from "../../ui/InputGroup";
import { mergeClassNames } from "../../ui/mergeClassNames";

const TYPING_PAUSE_MS = 300;
const WORKSPACE_URL_PREFIX = `${window.location.origin}/workspaces/`;

/** Returns the value as it stood when typing last paused, so that a message doesn't flicker per keystroke. */
export function useSettled<Value>(value: Value): Value {
  const [settled, setSettled] = useState(value);
  useEffect(() => {
    const timer = setTimeout(() => setSettled(value), TYPING_PAUSE_MS);
    return () => clearTimeout(timer);
  }, [value]);
  return settled;
}

interface ControlProps {
  id: string;
  "aria-invalid": boolean;
  "aria-describedby": string;
}

interface FieldProps {
  label: string;
  error?: string | null;
  /** Shown while there is no error. */
  hint?: string | null;
  children: (control: ControlProps) => ReactNode;
}

/** A labelled control. The line below it keeps its height while empty, so that a message moves nothing. */
export function Field({ label, error, hint, children }: FieldProps) {
  const id = useId();
  const messageId = useId();
  return (
    <div className="flex min-w-0 flex-col gap-1.5">
      <label htmlFor={id} className="text-body-xs text-ink-muted">
        {label}
      </label>
      {children({ id, "aria-invalid": Boolean(error), "aria-describedby": messageId })}
      <FieldMessage id={messageId} error={error} hint={hint} />
    </div>
  );
}

export function FieldMessage({ id, error, hint }: Pick<FieldProps, "error" | "hint"> & { id: string }) {
  return (
    <p
      id={id}
      aria-live="polite"
      className={mergeClassNames(
        "min-h-4 text-body-xs wrap-anywhere",
        error ? "text-danger" : "text-ink-muted",
      )}
    >
      {error || hint}
    </p>
  );
}

export function SlugInput(input: ComponentProps<"input">) {
  return (
    <InputGroup className="flex-nowrap">
      <InputGroupAddon className="max-w-[60%] shrink-0">
        <span className="truncate">{WORKSPACE_URL_PREFIX}</span>
      </InputGroupAddon>
      <InputGroupInput
        className="pl-0"
        autoCapitalize="none"
        autoComplete="off"
        spellCheck={false}
        {...input}
      />
    </InputGroup>
  );
}
