import { ChevronDown, Copy } from "lucide-react";
import { Accordion as AccordionPrimitive } from "radix-ui";
import type { ComponentProps } from "react";
import { mergeClassNames } from "./mergeClassNames";

export const Accordion = AccordionPrimitive.Root;

export function AccordionItem({ className, ...rest }: ComponentProps<typeof AccordionPrimitive.Item>) {
  return <AccordionPrimitive.Item className={mergeClassNames("border-b border-line", className)} {...rest} />;
}

export function AccordionTrigger({
  className,
  children,
  ...rest
}: ComponentProps<typeof AccordionPrimitive.Trigger>) {
  return (
    <AccordionPrimitive.Header className="flex">
      <AccordionPrimitive.Trigger
        className={mergeClassNames(
          "flex flex-1 items-center justify-between gap-4 rounded-md py-3.5 text-left text-body-md font-medium underline-offset-4 hover:underline disabled:cursor-default disabled:text-ink-disabled disabled:no-underline [&[data-state=open]>svg]:rotate-180",
          className,
        )}
        {...rest}
      >
        {children}
        <ChevronDown size={16} className="shrink-0 text-ink-muted transition-transform duration-base" />
      </AccordionPrimitive.Trigger>
    </AccordionPrimitive.Header>
  );
}

export function AccordionContent({
  className,
  children,
  ...rest
}: ComponentProps<typeof AccordionPrimitive.Content>) {
  return (
    <AccordionPrimitive.Content
      className="overflow-hidden data-[state=closed]:animate-accordion-close data-[state=open]:animate-accordion-open"
      {...rest}
    >
      <div className={mergeClassNames("pb-4 text-body-sm text-ink-muted", className)}>{children}</div>
    </AccordionPrimitive.Content>
  );
}

export function CopyIcon({ className }: { className?: string }) {
  return <Copy size={16} aria-hidden className={className} />;
}
