import { Label as LabelPrimitive } from "radix-ui";
import type { ComponentProps } from "react";
import { mergeClassNames } from "./mergeClassNames";

/** Dims with its control when that is disabled: one before it ("peer"), one inside it, or a marked group. */
export function Label({ className, ...rest }: ComponentProps<typeof LabelPrimitive.Root>) {
  return (
    <LabelPrimitive.Root
      className={mergeClassNames(
        "flex select-none items-center gap-2 text-body-xs text-ink-muted",
        "peer-disabled:pointer-events-none peer-disabled:text-ink-disabled",
        "has-disabled:pointer-events-none has-disabled:text-ink-disabled",
        "group-data-[disabled=true]:pointer-events-none group-data-[disabled=true]:text-ink-disabled",
        className,
      )}
      {...rest}
    />
  );
}
