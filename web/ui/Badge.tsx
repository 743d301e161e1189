import { cva, type VariantProps } from "class-variance-authority";
import { Slot } from "radix-ui";
import type { ComponentProps } from "react";
import { mergeClassNames } from "./mergeClassNames";

const badgeVariants = cva(
  "inline-flex h-[18px] w-fit shrink-0 items-center justify-center gap-1 rounded-sm px-1.5 text-[11px]/4 font-medium whitespace-nowrap [&>svg]:pointer-events-none [&>svg]:size-3",
  {
    variants: {
      variant: {
        default: "bg-strong text-on-strong",
        secondary: "bg-selected text-ink-muted",
        destructive: "bg-selected text-danger",
        outline: "rounded-full border border-line-field text-ink",
        success: "bg-selected text-success",
        warning: "bg-selected text-warning",
        error: "bg-selected text-danger",
        info: "bg-selected text-accent",
      },
      isRounded: { true: "rounded-full px-2", false: "" },
    },
    defaultVariants: { variant: "default", isRounded: false },
  },
);

interface BadgeProps extends ComponentProps<"span">, VariantProps<typeof badgeVariants> {
  /** Gives the look to the one child instead of a span of its own. */
  asChild?: boolean;
}

export function Badge({ variant, isRounded, asChild = false, className, ...rest }: BadgeProps) {
  const Element = asChild ? Slot.Root : "span";
  return (
    <Element
      data-slot="badge"
      className={mergeClassNames(badgeVariants({ variant, isRounded }), className)}
      {...rest}
    />
  );
}
