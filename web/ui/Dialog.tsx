import { X } from "lucide-react";
import { Dialog as DialogPrimitive } from "radix-ui";
import { type ComponentProps, useRef } from "react";
import { Button } from "./Button";
import { mergeClassNames } from "./mergeClassNames";
import { guardOutsideInteraction, keepNewFocus } from "./refocusGuard";
import { revealTabStop } from "./revealTabStop";

export const Dialog = DialogPrimitive.Root;
export const DialogTrigger = DialogPrimitive.Trigger;
export const DialogClose = DialogPrimitive.Close;

export function DialogOverlay({ className, ...rest }: ComponentProps<typeof DialogPrimitive.Overlay>) {
  return (
    <DialogPrimitive.Overlay
      data-dialog-overlay
      className={mergeClassNames(
        "fixed inset-0 z-floating bg-scrim data-[state=closed]:animate-fade-out data-[state=open]:animate-fade-in",
        className,
      )}
      {...rest}
    />
  );
}

/** A menu's item is gone when the dialog that it opened closes; the menu's button is still there. */
function openerOf(focused: Element | null): Element | null {
  const buttonId = focused?.closest("[role=menu]")?.getAttribute("aria-labelledby");
  return (buttonId && document.getElementById(buttonId)) || focused;
}

interface DialogContentProps extends ComponentProps<typeof DialogPrimitive.Content> {
  hideCloseButton?: boolean;
  overlayClassName?: string;
}

export function DialogContent({
  hideCloseButton = false,
  className,
  overlayClassName,
  children,
  onClick,
  onInteractOutside,
  onOpenAutoFocus,
  onCloseAutoFocus,
  ...rest
}: DialogContentProps) {
  const opener = useRef<Element | null>(null);
  return (
    <DialogPrimitive.Portal>
      <DialogOverlay className={overlayClassName} />
      <DialogPrimitive.Content
        className={mergeClassNames(
          "fixed inset-0 z-floating m-auto grid h-fit max-h-[calc(100dvh-32px)] w-[calc(100vw-32px)] max-w-lg gap-5 overflow-y-auto rounded-lg bg-popover p-6 text-ink shadow-dialog outline-none",
          "data-[state=closed]:animate-vanish data-[state=open]:animate-appear",
          className,
        )}
        onClick={(event) => {
          // React passes clicks on to the parents in the tree, which lie behind the dialog.
          event.stopPropagation();
          onClick?.(event);
        }}
        onKeyUp={revealTabStop}
        onInteractOutside={guardOutsideInteraction(onInteractOutside)}
        onOpenAutoFocus={(event) => {
          opener.current = openerOf(document.activeElement);
          onOpenAutoFocus?.(event);
        }}
        onCloseAutoFocus={(event) => {
          onCloseAutoFocus?.(event);
          keepNewFocus(event);
          // By itself the focus goes back to a DialogTrigger only, and is lost for dialogs without one.
          if (event.defaultPrevented || !(opener.current instanceof HTMLElement)) return;
          event.preventDefault();
          opener.current.focus();
        }}
        {...rest}
      >
        {children}
        {!hideCloseButton && (
          <DialogClose asChild>
            <Button
              variant="ghost"
              size="sm"
              aria-label="Close dialog"
              className="absolute top-4 right-4 size-8 p-0 text-ink-muted hover:text-ink"
            >
              <X size={20} strokeWidth={1.75} />
            </Button>
          </DialogClose>
        )}
      </DialogPrimitive.Content>
    </DialogPrimitive.Portal>
  );
}

export function DialogHeader({ className, ...rest }: ComponentProps<"div">) {
  return <div className={mergeClassNames("flex flex-col gap-2 pr-8 text-left", className)} {...rest} />;
}

export function DialogFooter({ className, ...rest }: ComponentProps<"div">) {
  return (
    <div
      className={mergeClassNames("flex flex-col-reverse gap-2 sm:flex-row sm:justify-end", className)}
      {...rest}
    />
  );
}

export function DialogTitle({ className, ...rest }: ComponentProps<typeof DialogPrimitive.Title>) {
  return <DialogPrimitive.Title className={mergeClassNames("text-h3", className)} {...rest} />;
}

export function DialogDescription({
  className,
  ...rest
}: ComponentProps<typeof DialogPrimitive.Description>) {
  return (
    <DialogPrimitive.Description
      className={mergeClassNames("text-body-sm text-ink-muted", className)}
      {...rest}
    />
  );
}
