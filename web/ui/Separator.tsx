import { Separator as SeparatorPrimitive } from "radix-ui";
import type { ComponentProps } from "react";
import { mergeClassNames } from "./mergeClassNames";

export function Separator({
  orientation = "horizontal",
  decorative = true,
  className,
  ...rest
}: ComponentProps<typeof SeparatorPrimitive.Root>) {
  return (
    <SeparatorPrimitive.Root
      orientation={orientation}
      decorative={decorative}
      className={mergeClassNames(
        "shrink-0 bg-line",
        orientation === "horizontal" ? "h-px w-full" : "h-full w-px",
        className,
      )}
      {...rest}
    />
  );
}
