import { type SelectOption, SingleSelect } from "./SingleSelect";

interface SettingRowProps<Value extends string> {
  label: string;
  description: string;
  value: Value;
  onChange: (value: Value) => void;
  options: readonly SelectOption<Value>[];
  disabled?: boolean;
}

export function SettingRow<Value extends string>({
  label,
  description,
  value,
  onChange,
  options,
  disabled,
}: SettingRowProps<Value>) {
  // The current value may be one that cannot be offered any more.
  const shown = options.some((option) => option.value === value) ? value : options[0]?.value;
  return (
    <div className="flex flex-wrap items-center gap-x-6 gap-y-2">
      <div className="min-w-40 flex-1">
        <p className="text-body-md font-medium">{label}</p>
        <p className="text-body-xs text-balance text-ink-muted">{description}</p>
      </div>
      <SingleSelect
        ariaLabel={label}
        align="end"
        className="h-9 w-full sm:w-66"
        contentClassName={options.some((option) => option.description) ? "w-80" : "w-66"}
        value={shown}
        onChange={onChange}
        options={options}
        disabled={disabled}
      />
    </div>
  );
}
