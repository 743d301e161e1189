import { useIsMutating } from "@tanstack/react-query";
import type { ReactNode } from "react";
import { type SelectOption, SingleSelect } from "../../ui/SingleSelect";
import { InfoPopover } from "./InfoPopover";

interface DefaultSelectRowProps<Value extends string> {
  label: string;
  description: string;
  options: readonly SelectOption<Value>[];
  stored: Value | undefined;
  /** A forced or substituted value. Picking it saves it, though it looks chosen already. */
  shown?: Value;
  disabled: boolean;
  onChange: (value: Value) => void;
  /** Below the select. */
  children?: ReactNode;
}

export function DefaultSelectRow<Value extends string>(props: DefaultSelectRowProps<Value>) {
  const { label, description, options, stored, shown = stored, disabled, onChange, children } = props;
  // `stored` is out of date while a change is being saved, maybe by another row: picking it takes the change back.
  const isSaving = useIsMutating() > 0;
  return (
    <div className="flex flex-col gap-2">
      <div className="flex items-center gap-1.5 font-medium">
        {label}
        <FeatureInfoButton label={label} text={description} />
      </div>
      <SingleSelect
        ariaLabel={label}
        placeholder="Select a default"
        options={options}
        value={shown}
        disabled={disabled}
        onChange={(value) => (isSaving || value !== stored) && onChange(value)}
        className="w-full disabled:text-ink-muted"
        contentClassName="w-(--radix-dropdown-menu-trigger-width)"
      />
      {children}
    </div>
  );
}

export function FeatureInfoButton({ label, text }: { label: string; text: string }) {
  return <InfoPopover label={label} text={text} side="top" align="start" className="w-60" />;
}
