import type { ComponentProps } from "react";
import { mergeClassNames } from "./mergeClassNames";

interface InputProps extends ComponentProps<"input"> {
  /** Replaces the border's colour. */
  color?: string;
}

export function Input({ type = "text", color, className, style, ...rest }: InputProps) {
  return (
    <input
      type={type}
      className={mergeClassNames(
        "h-[42px] w-full min-w-0 rounded-md border border-line-field bg-field px-3 text-body-md text-ink transition-colors",
        "aria-invalid:border-danger disabled:cursor-default disabled:border-line disabled:text-ink-muted disabled:placeholder:text-ink-disabled",
        className,
      )}
      style={color ? { borderColor: color, ...style } : style}
      {...rest}
    />
  );
}
