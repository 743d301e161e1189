import type { ReactNode } from "react";
import { Button } from "./Button";
import { mergeClassNames } from "./mergeClassNames";

interface StageNoticeProps {
  icon?: ReactNode;
  title?: string;
  body?: ReactNode;
  action?: { label: string; onClick: () => void; disabled?: boolean };
  /** Announces it to screen readers immediately. */
  role?: "alert" | "status";
  children?: ReactNode;
  className?: string;
}

/** Stands in place of a video, and covers whatever is below it. */
export function StageNotice({ icon, title, body, action, role, children, className }: StageNoticeProps) {
  return (
    <section
      role={role}
      data-theme="dark"
      className={mergeClassNames(
        "absolute inset-0 z-notice grid place-items-center overflow-auto bg-stage p-6 text-ink",
        className,
      )}
    >
      <div className="flex max-w-[480px] flex-col items-center gap-2 text-center text-balance">
        {/* On a phone held sideways, the strip of presentations would cover it. */}
        {icon && <div className="mb-2 text-ink-muted [@media(max-height:480px)]:hidden">{icon}</div>}
        {title && <h1 className="text-h3">{title}</h1>}
        {body && <p className={title ? "text-ink-muted" : undefined}>{body}</p>}
        {children}
        {action && (
          <Button className="mt-4" disabled={action.disabled} onClick={action.onClick}>
            {action.label}
          </Button>
        )}
      </div>
    </section>
  );
}
