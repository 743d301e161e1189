import { Check, ChevronRight, Circle } from "lucide-react";
import { DropdownMenu as Menu } from "radix-ui";
import { type ComponentProps, createContext, useContext, useRef, useState } from "react";
import { mergeClassNames } from "./mergeClassNames";
import { keepNewFocus } from "./refocusGuard";
import { clickOnTouchEnd } from "./useTapHandlers";

const PANEL =
  "z-floating min-w-32 overflow-y-auto overflow-x-hidden rounded-lg bg-popover p-1 text-ink shadow-popover outline-none data-[state=open]:animate-appear data-[state=closed]:animate-vanish";
const ITEM =
  "relative flex min-h-8 cursor-pointer select-none items-center gap-2 rounded-md px-2 py-1.5 text-body-md outline-none data-highlighted:bg-hover data-disabled:cursor-default data-disabled:opacity-50 [&_svg]:shrink-0";
/** Where the check or dot of a checkable item stands; "inset" items keep it free. */
const GUTTER = "pl-8";
const MARK = "absolute left-2 flex size-4 items-center justify-center";

interface Inset {
  inset?: boolean;
}

const OpenMenu = createContext(() => {});

export function DropdownMenu({
  open,
  defaultOpen = false,
  onOpenChange,
  ...rest
}: ComponentProps<typeof Menu.Root>) {
  const [isOpen, setOpen] = useState(defaultOpen);
  const change = (next: boolean) => {
    setOpen(next);
    onOpenChange?.(next);
  };
  return (
    <OpenMenu value={() => change(true)}>
      <Menu.Root open={open ?? isOpen} onOpenChange={change} {...rest} />
    </OpenMenu>
  );
}

/** Opens with the tap. By itself it would as soon as a finger lies on it, also one that scrolls the page. */
export function DropdownMenuTrigger(props: Omit<ComponentProps<typeof Menu.Trigger>, "onPointerDown">) {
  const open = useContext(OpenMenu);
  const opensWithClick = useRef(false);
  return (
    <Menu.Trigger
      {...props}
      onPointerDown={(event) => {
        const isClosed = event.currentTarget.getAttribute("aria-expanded") !== "true";
        opensWithClick.current = event.pointerType !== "mouse" && isClosed;
        if (opensWithClick.current) event.preventDefault();
      }}
      onTouchEnd={clickOnTouchEnd}
      onClick={(event) => {
        props.onClick?.(event);
        if (opensWithClick.current) open();
        opensWithClick.current = false;
      }}
    />
  );
}

export const DropdownMenuRadioGroup = Menu.RadioGroup;
export const DropdownMenuSub = Menu.Sub;

export function DropdownMenuContent({
  className,
  sideOffset = 4,
  ...rest
}: ComponentProps<typeof Menu.Content>) {
  return (
    <Menu.Portal>
      <Menu.Content
        sideOffset={sideOffset}
        collisionPadding={8}
        className={mergeClassNames(
          PANEL,
          "max-h-(--radix-dropdown-menu-content-available-height)",
          className,
        )}
        onCloseAutoFocus={keepNewFocus}
        {...rest}
      />
    </Menu.Portal>
  );
}

/** The second click of a double click comes while the menu fades out, and would choose the item again. */
const isFadingOut = ({ currentTarget }: Event) =>
  currentTarget instanceof Element && currentTarget.closest("[role=menu][data-state=closed]") !== null;

export function DropdownMenuItem({
  className,
  inset,
  onSelect,
  ...rest
}: ComponentProps<typeof Menu.Item> & Inset) {
  return (
    <Menu.Item
      className={mergeClassNames(ITEM, inset && GUTTER, className)}
      onSelect={(event) => {
        if (!isFadingOut(event)) onSelect?.(event);
      }}
      {...rest}
    />
  );
}

export function DropdownMenuCheckboxItem({
  className,
  children,
  ...rest
}: ComponentProps<typeof Menu.CheckboxItem>) {
  return (
    <Menu.CheckboxItem className={mergeClassNames(ITEM, GUTTER, className)} {...rest}>
      <span className={MARK}>
        <Menu.ItemIndicator>
          <Check size={14} />
        </Menu.ItemIndicator>
      </span>
      {children}
    </Menu.CheckboxItem>
  );
}

export function DropdownMenuRadioItem({
  className,
  children,
  ...rest
}: ComponentProps<typeof Menu.RadioItem>) {
  return (
    <Menu.RadioItem className={mergeClassNames(ITEM, GUTTER, className)} {...rest}>
      <span className={MARK}>
        <Menu.ItemIndicator>
          <Circle size={8} fill="currentColor" />
        </Menu.ItemIndicator>
      </span>
      {children}
    </Menu.RadioItem>
  );
}

export function DropdownMenuLabel({ className, inset, ...rest }: ComponentProps<typeof Menu.Label> & Inset) {
  return (
    <Menu.Label
      className={mergeClassNames("px-2 py-1.5 text-body-xs text-ink-muted", inset && GUTTER, className)}
      {...rest}
    />
  );
}

export function DropdownMenuSeparator({ className, ...rest }: ComponentProps<typeof Menu.Separator>) {
  return <Menu.Separator className={mergeClassNames("-mx-1 my-1 h-px bg-line", className)} {...rest} />;
}

export function DropdownMenuSubTrigger({
  className,
  inset,
  children,
  ...rest
}: ComponentProps<typeof Menu.SubTrigger> & Inset) {
  return (
    <Menu.SubTrigger
      className={mergeClassNames(ITEM, "data-[state=open]:bg-hover", inset && GUTTER, className)}
      {...rest}
    >
      {children}
      <ChevronRight size={16} className="ml-auto text-ink-muted" />
    </Menu.SubTrigger>
  );
}

export function DropdownMenuSubContent({ className, ...rest }: ComponentProps<typeof Menu.SubContent>) {
  return (
    <Menu.Portal>
      <Menu.SubContent
        sideOffset={6}
        alignOffset={-4}
        collisionPadding={8}
        className={mergeClassNames(
          PANEL,
          "max-h-(--radix-dropdown-menu-content-available-height)",
          className,
        )}
        {...rest}
      />
    </Menu.Portal>
  );
}
