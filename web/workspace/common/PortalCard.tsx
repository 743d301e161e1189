import { type ReactNode, useId } from "react";
import { Card } from "../../ui/Card";
import { mergeClassNames } from "../../ui/mergeClassNames";

interface PortalCardProps {
  title?: string;
  /** Under the title. */
  subtitle?: ReactNode;
  /** At the right of the title; wraps below it on narrow screens. */
  action?: ReactNode;
  className?: string;
  children?: ReactNode;
}

export function PortalCard({ title, subtitle, action, className, children }: PortalCardProps) {
  const titleId = useId();
  return (
    <Card
      role={title ? "region" : undefined}
      aria-labelledby={title ? titleId : undefined}
      className={mergeClassNames("min-w-0 px-4 sm:px-6", className)}
    >
      {title && (
        <div className="flex flex-wrap items-center justify-between gap-x-4 gap-y-3">
          <div className="flex min-w-0 flex-col gap-1">
            <h2 id={titleId} className="font-semibold">
              {title}
            </h2>
            {subtitle}
          </div>
          {action}
        </div>
      )}
      {children}
    </Card>
  );
}

interface EmptyStateProps {
  title: string;
  text: string;
  className?: string;
  /** At most one button. */
  children?: ReactNode;
}

export function EmptyState({ title, text, className, children }: EmptyStateProps) {
  return (
    <div
      className={mergeClassNames(
        "flex flex-1 flex-col items-center justify-center gap-1 py-12 text-center text-balance",
        className,
      )}
    >
      <h3 className="text-h3">{title}</h3>
      <p className="max-w-md text-ink-muted">{text}</p>
      {children && <div className="mt-4">{children}</div>}
    </div>
  );
}
