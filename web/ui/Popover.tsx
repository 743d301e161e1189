import { Popover as PopoverPrimitive } from "radix-ui";
import { type ComponentProps, createContext, useContext, useId } from "react";
import { mergeClassNames } from "./mergeClassNames";
import { guardOutsideInteraction, keepNewFocus } from "./refocusGuard";
import { revealTabStop } from "./revealTabStop";

/** The trigger names the popover, unless that has a name of its own. */
const TriggerId = createContext<string | undefined>(undefined);

export function Popover(props: ComponentProps<typeof PopoverPrimitive.Root>) {
  return (
    <TriggerId value={useId()}>
      <PopoverPrimitive.Root {...props} />
    </TriggerId>
  );
}

export function PopoverTrigger(props: ComponentProps<typeof PopoverPrimitive.Trigger>) {
  return <PopoverPrimitive.Trigger id={useContext(TriggerId)} {...props} />;
}

export const PopoverClose = PopoverPrimitive.Close;

export function PopoverContent({
  align = "center",
  sideOffset = 4,
  collisionPadding = 8,
  className,
  ...rest
}: ComponentProps<typeof PopoverPrimitive.Content>) {
  const triggerId = useContext(TriggerId);
  return (
    <PopoverPrimitive.Portal>
      <PopoverPrimitive.Content
        aria-labelledby={rest["aria-label"] ? undefined : triggerId}
        align={align}
        sideOffset={sideOffset}
        collisionPadding={collisionPadding}
        className={mergeClassNames(
          "z-floating w-72 rounded-lg bg-popover p-4 text-ink shadow-popover outline-none",
          "data-[state=closed]:animate-vanish data-[state=open]:animate-appear",
          className,
        )}
        onKeyUp={revealTabStop}
        onInteractOutside={guardOutsideInteraction((event) => {
          // On a slow computer, the second half of a double click can reach a dialog that doesn't block presses yet.
          if ((event.target as Element).closest("[data-dialog-overlay]")) event.preventDefault();
        })}
        // The focus also moves into the dialogs that are opened from here. Only a press closes.
        onFocusOutside={(event) => event.preventDefault()}
        onCloseAutoFocus={keepNewFocus}
        {...rest}
      />
    </PopoverPrimitive.Portal>
  );
}
