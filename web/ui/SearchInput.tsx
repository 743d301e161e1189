import { Search, X } from "lucide-react";
import { type ChangeEvent, type ComponentProps, useRef } from "react";
import { Button } from "./Button";
import { Input } from "./Input";
import { mergeClassNames } from "./mergeClassNames";

interface SearchInputProps extends Omit<ComponentProps<"input">, "value" | "onChange" | "color"> {
  value: string;
  onChange: (event: ChangeEvent<HTMLInputElement>) => void;
  /** Without it, clearing reports an empty text to onChange. */
  onClear?: () => void;
  inputClassName?: string;
  iconClassName?: string;
  clearButtonClassName?: string;
}

export function SearchInput({
  value,
  onChange,
  onClear,
  className,
  inputClassName,
  iconClassName,
  clearButtonClassName,
  ...rest
}: SearchInputProps) {
  const input = useRef<HTMLInputElement>(null);

  function clear() {
    if (onClear) onClear();
    else onChange({ target: { value: "" } } as ChangeEvent<HTMLInputElement>);
    input.current?.focus();
  }

  return (
    <div className={mergeClassNames("relative", className)}>
      <Search
        size={16}
        aria-hidden
        className={mergeClassNames(
          "pointer-events-none absolute inset-y-0 left-3 my-auto text-ink-muted",
          iconClassName,
        )}
      />
      <Input
        ref={input}
        value={value}
        onChange={onChange}
        aria-label={rest.placeholder ?? "Search"}
        className={mergeClassNames("px-9", inputClassName)}
        {...rest}
      />
      {value !== "" && (
        <Button
          variant="ghost"
          size="xs"
          aria-label="Clear search"
          onClick={clear}
          className={mergeClassNames(
            "absolute inset-y-0 right-2 my-auto size-6 p-0 text-ink-muted hover:text-ink",
            clearButtonClassName,
          )}
        >
          <X size={16} />
        </Button>
      )}
    </div>
  );
}
