import { Progress as ProgressPrimitive } from "radix-ui";
import type { ComponentProps } from "react";
import { CONTRAST_THEME } from "./contrastTheme";
import { mergeClassNames } from "./mergeClassNames";

export function Progress({ value, className, ...rest }: ComponentProps<typeof ProgressPrimitive.Root>) {
  const percent = Math.min(100, Math.max(0, value ?? 0));
  return (
    <ProgressPrimitive.Root
      value={percent}
      className={mergeClassNames(
        "h-1 w-full overflow-hidden rounded-full bg-track",
        CONTRAST_THEME.track,
        className,
      )}
      {...rest}
    >
      <ProgressPrimitive.Indicator
        className={mergeClassNames(
          "h-full w-full origin-left rounded-full bg-ink transition-transform duration-slow",
          CONTRAST_THEME.fill,
        )}
        style={{ transform: `translateX(${percent - 100}%)` }}
      />
    </ProgressPrimitive.Root>
  );
}
