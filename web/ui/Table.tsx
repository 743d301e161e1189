import type { ComponentProps } from "react";
import { mergeClassNames } from "./mergeClassNames";

const NO_INSET_BESIDE_CHECKBOX = "has-[>label:only-child>span>input[type=checkbox]]:pr-0";

export function Table({ className, ...rest }: ComponentProps<"table">) {
  return (
    // The padding leaves room for what reaches past the cells, such as a focus ring: the scroll box would clip it.
    <div className="-mx-3 overflow-x-auto px-3">
      <table className={mergeClassNames("w-full caption-bottom text-body-md", className)} {...rest} />
    </div>
  );
}

export function TableHeader({ className, ...rest }: ComponentProps<"thead">) {
  return <thead className={mergeClassNames("[&_tr]:hover:bg-transparent", className)} {...rest} />;
}

export function TableBody({ className, ...rest }: ComponentProps<"tbody">) {
  return <tbody className={mergeClassNames("[&_tr:last-child]:border-0", className)} {...rest} />;
}

/** @public */
export function TableFooter({ className, ...rest }: ComponentProps<"tfoot">) {
  return (
    <tfoot className={mergeClassNames("border-t border-line bg-panel font-medium", className)} {...rest} />
  );
}

export function TableRow({ className, ...rest }: ComponentProps<"tr">) {
  return (
    <tr
      className={mergeClassNames(
        "border-b border-line transition-colors hover:bg-hover data-[state=selected]:bg-selected",
        className,
      )}
      {...rest}
    />
  );
}

export function TableHead({ className, ...rest }: ComponentProps<"th">) {
  return (
    <th
      className={mergeClassNames(
        "h-10 px-3 text-left text-body-xs font-medium whitespace-nowrap text-ink-muted",
        NO_INSET_BESIDE_CHECKBOX,
        className,
      )}
      {...rest}
    />
  );
}

export function TableCell({ className, ...rest }: ComponentProps<"td">) {
  return (
    <td
      className={mergeClassNames("px-3 py-2 align-middle", NO_INSET_BESIDE_CHECKBOX, className)}
      {...rest}
    />
  );
}

export function TableCaption({ className, ...rest }: ComponentProps<"caption">) {
  return <caption className={mergeClassNames("mt-3 text-body-xs text-ink-muted", className)} {...rest} />;
}
