import { Check, Copy, TriangleAlert } from "lucide-react";
import { type ReactNode, useId } from "react";
import { IconButton } from "../../ui/IconButton";
import { useCopy } from "../../ui/useCopy";

// What the dialogs share that send an administrator to another vendor's console.

export function Emphasis({ children }: { children: ReactNode }) {
  return <strong className="font-medium text-ink">{children}</strong>;
}

export function StepHeading({ title, children }: { title: string; children: ReactNode }) {
  return (
    <div className="flex flex-col gap-1.5">
      <h3 className="text-overline text-ink-muted uppercase">{title}</h3>
      {children}
    </div>
  );
}

/** Numbers its `li` children. */
export function NumberedSteps({ children }: { children: ReactNode }) {
  return (
    <ol className="flex list-decimal flex-col gap-2 pl-5 text-body-sm text-ink-muted *:pl-1">{children}</ol>
  );
}

interface CopyFieldProps {
  label: string;
  value: string;
  /** Makes it a text area of this height. */
  lines?: number;
}

export function CopyField({ label, value, lines }: CopyFieldProps) {
  const id = useId();
  const { isCopied, copy } = useCopy();
  const field = {
    id,
    value,
    readOnly: true,
    className: "block w-full rounded-md bg-hover py-3 pr-11 pl-3 font-mono text-body-xs",
  };
  return (
    <div className="flex min-w-0 flex-col gap-1.5">
      <label htmlFor={id} className="text-body-xs text-ink-muted">
        {label}
      </label>
      <div className="relative">
        {lines ? (
          <textarea {...field} rows={lines} wrap="off" className={`${field.className} resize-none`} />
        ) : (
          <input {...field} className={`${field.className} truncate`} />
        )}
        <IconButton
          label={isCopied ? `${label} copied` : `Copy ${label}`}
          className={`absolute top-1 ${lines ? "right-4" : "right-1"}`}
          onClick={() => void copy(value)}
        >
          {isCopied ? <Check size={16} className="text-success" /> : <Copy size={16} />}
        </IconButton>
      </div>
    </div>
  );
}

export interface CheckIssue {
  title: string;
  detail?: string;
  hint?: string;
}

export function CheckIssuePanel({ title, detail, hint }: CheckIssue) {
  return (
    <div role="alert" className="flex gap-3 rounded-md border border-warning p-3 text-body-sm">
      <TriangleAlert size={16} className="mt-px shrink-0 text-warning" aria-hidden />
      <div className="flex min-w-0 flex-col gap-1 wrap-anywhere">
        <p className="font-medium">{title}</p>
        {detail && <p className="text-ink-muted">{detail}</p>}
        {hint && <p className="text-ink-muted">{hint}</p>}
      </div>
    </div>
  );
}
