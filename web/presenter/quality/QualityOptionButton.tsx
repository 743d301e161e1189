import { ToggleGroup } from "radix-ui";
import { type ReactNode, useId } from "react";
import { CHOICE_GROUP_LOOK, CHOICE_LOOK } from "../../ui/ChoiceGroup";
import { mergeClassNames } from "../../ui/mergeClassNames";

/** The group's value never changes: its active button is the one that has it. */
const ACTIVE = "active";

interface QualityOptionsProps {
  label: string;
  className?: string;
  children: ReactNode;
}

/** One tab stop, in which the arrow keys move. */
export function QualityOptions({ label, className, children }: QualityOptionsProps) {
  return (
    <div>
      <p className="mb-1.5 text-body-xs text-ink-muted">{label}</p>
      <ToggleGroup.Root
        type="single"
        aria-label={label}
        value={ACTIVE}
        className={mergeClassNames(CHOICE_GROUP_LOOK, className)}
      >
        {children}
      </ToggleGroup.Root>
    </div>
  );
}

interface QualityOptionButtonProps {
  active: boolean;
  disabled?: boolean;
  onClick: () => void;
  /** A `<small>` becomes its second line. */
  children: ReactNode;
}

/** Only within `QualityOptions`. */
export function QualityOptionButton({ active, ...button }: QualityOptionButtonProps) {
  const ownValue = useId();
  return (
    <ToggleGroup.Item
      value={active ? ACTIVE : ownValue}
      className={mergeClassNames(
        CHOICE_LOOK,
        "has-[small]:min-h-[38px] [&_small]:text-[11px]/[14px] [&_small]:font-normal",
      )}
      {...button}
    />
  );
}
