import type { ComponentProps } from "react";
import { mergeClassNames } from "./mergeClassNames";

export function Card({ className, ...rest }: ComponentProps<"div">) {
  return (
    <div
      data-slot="card"
      className={mergeClassNames("flex flex-col gap-4 rounded-lg border border-line py-5", className)}
      {...rest}
    />
  );
}

export function CardHeader({ className, ...rest }: ComponentProps<"div">) {
  return (
    <div
      data-slot="card-header"
      className={mergeClassNames(
        "grid auto-rows-min items-start gap-1 px-6 has-data-[slot=card-action]:grid-cols-[1fr_auto]",
        className,
      )}
      {...rest}
    />
  );
}

export function CardTitle({ className, ...rest }: ComponentProps<"div">) {
  return (
    <div
      data-slot="card-title"
      className={mergeClassNames("text-body-md font-semibold", className)}
      {...rest}
    />
  );
}

export function CardDescription({ className, ...rest }: ComponentProps<"div">) {
  return (
    <div
      data-slot="card-description"
      className={mergeClassNames("text-body-sm text-ink-muted", className)}
      {...rest}
    />
  );
}

export function CardAction({ className, ...rest }: ComponentProps<"div">) {
  return (
    <div
      data-slot="card-action"
      className={mergeClassNames("col-start-2 row-span-2 row-start-1 self-start justify-self-end", className)}
      {...rest}
    />
  );
}

export function CardContent({ className, ...rest }: ComponentProps<"div">) {
  return <div data-slot="card-content" className={mergeClassNames("px-6", className)} {...rest} />;
}
