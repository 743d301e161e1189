import { cva, type VariantProps } from "class-variance-authority";
import type { ComponentProps } from "react";
import { mergeClassNames } from "./mergeClassNames";
import { Spinner } from "./Spinner";

const FILLED = "disabled:bg-control disabled:text-ink-disabled data-loading:text-ink-muted";
const BARE = "disabled:bg-transparent disabled:text-ink-disabled data-loading:text-ink-muted";

/** The look alone, for a link that should pass for a button. */
export const buttonVariants = cva(
  "inline-flex shrink-0 select-none items-center justify-center gap-2 rounded-md border border-transparent font-medium whitespace-nowrap transition-colors disabled:cursor-default [&_svg]:shrink-0",
  {
    variants: {
      variant: {
        primary: `bg-strong text-on-strong hover:bg-strong-hover ${FILLED}`,
        secondary: `bg-control text-ink hover:bg-control-hover ${FILLED}`,
        brand: `bg-live text-on-live hover:bg-live-hover ${FILLED}`,
        neutral: `bg-strong text-on-strong hover:bg-strong-hover ${FILLED}`,
        inactive: `cursor-not-allowed! bg-control text-ink-muted ${FILLED}`,
        destructive: `bg-live text-on-live hover:bg-live-hover ${FILLED}`,
        ghost: `text-ink hover:bg-hover aria-pressed:bg-selected aria-expanded:bg-selected ${BARE}`,
        outline: `border-line-field text-ink hover:bg-hover aria-expanded:bg-selected disabled:border-line data-loading:border-line-field ${BARE}`,
        chip: `rounded-sm bg-selected text-ink-muted hover:text-ink ${FILLED}`,
      },
      size: {
        xs: "h-6 gap-1 px-2 text-body-xs font-medium",
        sm: "h-8 px-3 text-body-sm font-medium",
        md: "h-10 px-4 text-body-md font-medium",
        lg: "h-12 px-5 text-body-lg font-semibold",
        pill: "h-7 gap-1 rounded-full px-3 text-overline uppercase",
      },
    },
    defaultVariants: { variant: "primary", size: "md" },
  },
);

export interface ButtonProps extends ComponentProps<"button">, VariantProps<typeof buttonVariants> {
  loading?: boolean;
}

export function Button({
  variant,
  size,
  loading = false,
  disabled = false,
  type = "button",
  className,
  children,
  ...rest
}: ButtonProps) {
  return (
    <button
      type={type}
      disabled={disabled || loading}
      data-loading={loading || undefined}
      aria-busy={loading || undefined}
      className={mergeClassNames(buttonVariants({ variant, size }), className)}
      {...rest}
    >
      {loading && <Spinner size={16} aria-hidden />}
      {children}
    </button>
  );
}
