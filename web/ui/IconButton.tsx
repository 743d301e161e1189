import type { ComponentProps } from "react";
import { mergeClassNames } from "./mergeClassNames";

interface IconButtonProps extends ComponentProps<"button"> {
  /** Spoken by screen readers, and shown when the pointer rests on the button. */
  label: string;
  /** Only for buttons that stay pressed. */
  pressed?: boolean;
  /** "md" for the console, "lg" for the stage. */
  size?: "sm" | "md" | "lg";
}

const SIZES = { sm: "size-6", md: "size-8", lg: "size-10" };

/** A square button that shows an icon alone: 16 px, or 20 px on the stage. */
export function IconButton({ label, pressed, size = "md", className, ...rest }: IconButtonProps) {
  return (
    <button
      type="button"
      aria-label={label}
      title={label}
      aria-pressed={pressed}
      className={mergeClassNames(
        "inline-grid shrink-0 place-items-center rounded-md text-ink-muted transition-colors",
        "hover:bg-hover hover:text-ink aria-expanded:bg-selected aria-expanded:text-ink aria-pressed:bg-selected aria-pressed:text-ink",
        "disabled:cursor-default disabled:bg-transparent disabled:text-ink-disabled",
        "aria-disabled:cursor-default aria-disabled:bg-transparent aria-disabled:text-ink-disabled",
        SIZES[size],
        className,
      )}
      {...rest}
    />
  );
}
