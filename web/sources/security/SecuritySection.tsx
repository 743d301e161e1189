import type { ReactNode } from "react";
import { SET_BY_ORGANIZATION_TEXT } from "../../policy/securityTexts";
import { InfoTooltip } from "../../ui/InfoTooltip";
import { Toggle } from "../../ui/Toggle";

interface SecuritySectionProps {
  title: string;
  description?: string;
  checked: boolean;
  disabled?: boolean;
  onChange: (checked: boolean) => void;
  /** Says what the organisation has set. */
  enforcedText?: string | false;
  isOnByDefault?: boolean;
  /** Puts something around the switch. */
  wrapSwitch?: (control: ReactNode) => ReactNode;
  children?: ReactNode;
}

export function SecuritySection({
  title,
  description,
  checked,
  disabled,
  onChange,
  enforcedText,
  isOnByDefault,
  wrapSwitch = (control) => control,
  children,
}: SecuritySectionProps) {
  return (
    <section aria-label={title} className="border-t border-line pt-3.5 pb-4.5 first:border-t-0 first:pt-1">
      <header className="flex min-h-6 items-center gap-1.5">
        <h2 className="text-body-md font-semibold">{title}</h2>
        {description && <InfoTooltip title={title} description={description} />}
        <span className="ml-auto inline-flex">
          {wrapSwitch(
            <Toggle
              size="small"
              ariaLabel={title}
              checked={checked}
              disabled={disabled}
              onChange={onChange}
            />,
          )}
        </span>
      </header>
      {enforcedText && (
        <p className="mt-1 text-body-xs text-ink-muted">
          <span className="font-medium text-ink">{SET_BY_ORGANIZATION_TEXT}</span> — {enforcedText}
        </p>
      )}
      {isOnByDefault && !checked && (
        <p className="mt-1 text-body-xs text-ink-muted">Your organization has it on by default.</p>
      )}
      {children}
    </section>
  );
}

export function SecurityField({ label, children }: { label: ReactNode; children: ReactNode }) {
  return (
    <div className="mt-3">
      <div className="mb-1.5 text-body-xs text-ink-muted">{label}</div>
      {children}
    </div>
  );
}
