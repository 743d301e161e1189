import type { ComponentProps, ReactNode } from "react";
import { Button } from "./Button";
import { CONTRAST_THEME } from "./contrastTheme";
import { releaseFocusInClient } from "./heldSpace";
import { mergeClassNames } from "./mergeClassNames";

const SIZES = {
  tiny: { track: "w-5 h-3", thumb: "size-2", slide: 8 },
  small: { track: "w-7 h-4", thumb: "size-3", slide: 12 },
  medium: { track: "w-8 h-[18px]", thumb: "size-3.5", slide: 14 },
  lg: { track: "w-9 h-5", thumb: "size-4", slide: 16 },
};

interface ToggleProps extends Omit<ComponentProps<"button">, "onChange"> {
  checked: boolean;
  onChange: (checked: boolean) => void;
  label?: ReactNode;
  ariaLabel?: string;
  size?: keyof typeof SIZES;
}

export function Toggle({
  checked,
  onChange,
  disabled = false,
  label,
  ariaLabel,
  size = "medium",
  className,
  onClick,
  ...rest
}: ToggleProps) {
  const { track, thumb, slide } = SIZES[size];
  return (
    <Button
      variant="ghost"
      role="switch"
      aria-checked={checked}
      aria-label={ariaLabel}
      disabled={disabled}
      className={mergeClassNames(
        // The finger's target is larger than the drawing.
        "relative h-auto rounded-full border-0 p-0 before:absolute before:-inset-1.5 hover:bg-transparent",
        label && "rounded-md",
        className,
      )}
      onClick={(event) => {
        releaseFocusInClient(event);
        onClick?.(event);
        if (!disabled) onChange(!checked);
      }}
      {...rest}
    >
      <span
        className={mergeClassNames(
          "flex shrink-0 items-center rounded-full px-0.5 transition-colors duration-base",
          track,
          checked ? "bg-accent-fill" : "bg-track-off",
          checked ? CONTRAST_THEME.fill : CONTRAST_THEME.track,
          disabled && "opacity-50",
        )}
      >
        <span
          className={mergeClassNames(
            "rounded-full bg-white transition-transform duration-base",
            CONTRAST_THEME.thumb,
            thumb,
          )}
          style={{ transform: checked ? `translateX(${slide}px)` : undefined }}
        />
      </span>
      {label && <span className="text-body-sm font-normal">{label}</span>}
    </Button>
  );
}
