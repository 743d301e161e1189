import { Check, Minus } from "lucide-react";
import type { ComponentProps, ReactNode } from "react";
import { mergeClassNames } from "./mergeClassNames";

interface CheckboxProps extends Omit<ComponentProps<"input">, "onChange" | "type" | "size"> {
  checked: boolean;
  onChange: (checked: boolean) => void;
  label?: ReactNode;
  indeterminate?: boolean;
}

export function MinusIcon({ size = 12 }: { size?: number }) {
  return <Minus size={size} strokeWidth={3} aria-hidden />;
}

export function Checkbox({
  checked,
  onChange,
  disabled = false,
  label,
  indeterminate = false,
  className,
  ...rest
}: CheckboxProps) {
  const filled = checked || indeterminate;
  return (
    <label
      className={mergeClassNames(
        "inline-flex items-center gap-2 align-middle text-body-md",
        disabled ? "cursor-default text-ink-disabled" : "cursor-pointer",
        className,
      )}
    >
      <span className="relative flex size-4 shrink-0">
        <input
          type="checkbox"
          checked={checked}
          disabled={disabled}
          ref={(input) => {
            if (input) input.indeterminate = indeterminate && !checked;
          }}
          onChange={(event) => {
            if (!disabled) onChange(event.target.checked);
          }}
          className="peer absolute -inset-1 cursor-[inherit] opacity-0"
          {...rest}
        />
        <span
          aria-hidden
          className={mergeClassNames(
            "pointer-events-none flex size-4 items-center justify-center rounded-sm border transition-colors peer-focus-visible:outline-2 peer-focus-visible:outline-offset-2 peer-focus-visible:outline-focus",
            filled ? "border-strong bg-strong text-on-strong" : "border-line-field bg-field",
            disabled && (filled ? "border-ink-disabled bg-ink-disabled" : "border-line"),
          )}
        >
          {checked ? <Check size={12} strokeWidth={3} /> : indeterminate && <MinusIcon />}
        </span>
      </span>
      {label}
    </label>
  );
}
