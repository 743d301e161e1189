import { cva, type VariantProps } from "class-variance-authority";
import type { ComponentProps } from "react";
import { mergeClassNames } from "./mergeClassNames";

export function InputGroup({ className, ...rest }: ComponentProps<"fieldset">) {
  return (
    <fieldset
      data-slot="input-group"
      className={mergeClassNames(
        "flex min-h-[42px] w-full min-w-0 flex-wrap items-center rounded-md border border-line-field bg-field text-body-md transition-colors",
        "has-[[data-slot=input-group-control]:focus-visible]:outline-2 has-[[data-slot=input-group-control]:focus-visible]:outline-offset-2 has-[[data-slot=input-group-control]:focus-visible]:outline-focus",
        "has-aria-invalid:border-danger has-disabled:border-line",
        className,
      )}
      {...rest}
    />
  );
}

const addonVariants = cva("flex items-center gap-2 text-ink-muted", {
  variants: {
    align: {
      "inline-start": "order-first pl-3",
      "inline-end": "order-last pr-3",
      "block-start": "order-first w-full px-3 pt-2",
      "block-end": "order-last w-full px-3 pb-2",
    },
  },
  defaultVariants: { align: "inline-start" },
});

export function InputGroupAddon({
  align = "inline-start",
  className,
  onClick,
  ...rest
}: ComponentProps<"div"> & VariantProps<typeof addonVariants>) {
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: the keyboard reaches the input itself
    // biome-ignore lint/a11y/noStaticElementInteractions: only a shorter way for the pointer
    <div
      data-slot="input-group-addon"
      data-align={align}
      className={mergeClassNames(addonVariants({ align }), className)}
      onClick={(event) => {
        onClick?.(event);
        if ((event.target as HTMLElement).closest("button")) return;
        event.currentTarget.parentElement?.querySelector("input")?.focus();
      }}
      {...rest}
    />
  );
}

export function InputGroupInput({ type = "text", className, ...rest }: ComponentProps<"input">) {
  return (
    <input
      data-slot="input-group-control"
      type={type}
      className={mergeClassNames(
        "h-10 min-w-0 flex-1 bg-transparent px-3 text-ink outline-none disabled:text-ink-muted",
        className,
      )}
      {...rest}
    />
  );
}
