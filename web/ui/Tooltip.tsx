import { Tooltip as TooltipPrimitive } from "radix-ui";
import type { ComponentProps } from "react";
import { mergeClassNames } from "./mergeClassNames";

const OPEN_DELAY_MS = 400;

export function Tooltip(props: ComponentProps<typeof TooltipPrimitive.Root>) {
  return (
    <TooltipPrimitive.Provider delayDuration={OPEN_DELAY_MS}>
      <TooltipPrimitive.Root {...props} />
    </TooltipPrimitive.Provider>
  );
}

export const TooltipTrigger = TooltipPrimitive.Trigger;

export function TooltipContent({
  sideOffset = 6,
  collisionPadding = 8,
  className,
  onClick,
  ...rest
}: ComponentProps<typeof TooltipPrimitive.Content>) {
  return (
    <TooltipPrimitive.Portal>
      <TooltipPrimitive.Content
        sideOffset={sideOffset}
        collisionPadding={collisionPadding}
        className={mergeClassNames(
          "z-floating max-w-72 rounded-md bg-popover px-2.5 py-1.5 text-body-xs text-ink shadow-popover",
          "data-[state=closed]:animate-vanish data-[state=delayed-open]:animate-appear",
          className,
        )}
        onClick={(event) => {
          event.stopPropagation();
          onClick?.(event);
        }}
        {...rest}
      />
    </TooltipPrimitive.Portal>
  );
}

export function TooltipTitle({ className, ...rest }: ComponentProps<"p">) {
  return <p className={mergeClassNames("text-body-xs font-medium", className)} {...rest} />;
}

export function TooltipDescription({ className, ...rest }: ComponentProps<"p">) {
  return <p className={mergeClassNames("text-body-xs text-ink-muted", className)} {...rest} />;
}
