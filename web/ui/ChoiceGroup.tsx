import { ToggleGroup } from "radix-ui";
import type { ReactNode } from "react";
import { mergeClassNames } from "./mergeClassNames";

export interface Choice<Value extends string> {
  value: Value;
  label: ReactNode;
  /** For a label that is an icon. */
  ariaLabel?: string;
  disabled?: boolean;
}

interface ChoiceGroupProps<Value extends string> {
  label: string;
  value: Value;
  onChange: (value: Value) => void;
  choices: readonly Choice<Value>[];
  disabled?: boolean;
  className?: string;
}

export const CHOICE_GROUP_LOOK = "grid auto-cols-fr grid-flow-col gap-0.5 rounded-md bg-control p-[3px]";
export const CHOICE_LOOK = mergeClassNames(
  "flex min-h-8 flex-col items-center justify-center rounded-sm px-2 text-body-sm font-medium text-ink-muted transition-colors hover:text-ink",
  "data-[state=on]:bg-chosen data-[state=on]:text-ink data-[state=on]:shadow-[0_1px_2px_rgb(0_0_0/18%)]",
  "disabled:cursor-default disabled:text-ink-disabled",
);

/** A few choices side by side, one of them pressed; "grid-flow-row grid-cols-3" breaks them into rows. */
export function ChoiceGroup<Value extends string>({
  label,
  value,
  onChange,
  choices,
  disabled,
  className,
}: ChoiceGroupProps<Value>) {
  return (
    <ToggleGroup.Root
      type="single"
      aria-label={label}
      value={value}
      disabled={disabled}
      onValueChange={(next) => {
        // Ignores a press on the selected choice: there must always be one.
        const choice = choices.find((candidate) => candidate.value === next);
        if (choice) onChange(choice.value);
      }}
      className={mergeClassNames(CHOICE_GROUP_LOOK, className)}
    >
      {choices.map((choice) => (
        <ToggleGroup.Item
          key={choice.value}
          value={choice.value}
          aria-label={choice.ariaLabel}
          disabled={choice.disabled}
          className={CHOICE_LOOK}
        >
          {choice.label}
        </ToggleGroup.Item>
      ))}
    </ToggleGroup.Root>
  );
}
