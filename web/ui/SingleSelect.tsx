import { Check, ChevronDown } from "lucide-react";
import { DropdownMenu as Menu } from "radix-ui";
import type { ComponentProps, ReactNode } from "react";
import { Button } from "./Button";
import { DropdownMenu, DropdownMenuContent, DropdownMenuTrigger } from "./DropdownMenu";
import { mergeClassNames } from "./mergeClassNames";

export interface SelectOption<Value extends string = string> {
  value: Value;
  label: string;
  description?: string;
  disabled?: boolean;
  isDefault?: boolean;
}

interface SingleSelectProps<Value extends string> {
  value: Value | null | undefined;
  onChange: (value: Value) => void;
  options: readonly SelectOption<Value>[];
  placeholder?: string;
  disabled?: boolean;
  align?: ComponentProps<typeof DropdownMenuContent>["align"];
  /** How the chosen row stands out in the list. */
  selectedStyle?: "check" | "highlight";
  ariaLabel?: string;
  /** At the end of the trigger. */
  icon?: ReactNode;
  /** Leaves only the icon on the trigger. */
  hideLabel?: boolean;
  className?: string;
  contentClassName?: string;
}

export function SingleSelect<Value extends string>({
  value,
  onChange,
  options,
  placeholder = "Select an option",
  disabled = false,
  align = "start",
  selectedStyle = "check",
  ariaLabel,
  icon = <ChevronDown size={16} className="text-ink-muted" />,
  hideLabel = false,
  className,
  contentClassName,
}: SingleSelectProps<Value>) {
  const selected = options.find((option) => option.value === value);
  return (
    <DropdownMenu modal={false}>
      <DropdownMenuTrigger asChild>
        <Button
          variant="outline"
          disabled={disabled}
          aria-label={ariaLabel && selected ? `${ariaLabel}: ${selected.label}` : ariaLabel}
          className={mergeClassNames(
            "h-[42px] bg-field px-3 font-normal",
            hideLabel ? "justify-center" : "w-[180px] justify-between",
            className,
          )}
        >
          {!hideLabel && (
            <span className={mergeClassNames("min-w-0 truncate", !selected && "text-ink-muted")}>
              {selected?.label ?? placeholder}
            </span>
          )}
          {icon}
        </Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent
        align={align}
        sideOffset={5}
        className={mergeClassNames("w-[180px]", contentClassName)}
      >
        <Menu.RadioGroup
          value={value ?? ""}
          onValueChange={(next) => {
            const option = options.find((candidate) => candidate.value === next);
            if (option) onChange(option.value);
          }}
        >
          {options.map((option) => (
            <Menu.RadioItem
              key={option.value}
              value={option.value}
              disabled={option.disabled}
              className={mergeClassNames(
                "flex min-h-8 cursor-pointer select-none gap-2 rounded-md px-2 py-1.5 outline-none data-disabled:cursor-default data-disabled:opacity-50 data-highlighted:bg-hover",
                selectedStyle === "highlight" && "data-[state=checked]:bg-selected",
              )}
            >
              {selectedStyle === "check" && (
                <span className="flex h-5 w-4 shrink-0 items-center">
                  {option.value === value && <Check size={14} />}
                </span>
              )}
              <span className="min-w-0">
                <span className="block text-body-md">
                  {option.label}
                  {option.isDefault && " (default)"}
                </span>
                {option.description && (
                  <span className="block text-body-xs text-ink-muted">{option.description}</span>
                )}
              </span>
            </Menu.RadioItem>
          ))}
        </Menu.RadioGroup>
      </DropdownMenuContent>
    </DropdownMenu>
  );
}
