import type { ReactNode } from "react";
import { Button } from "./Button";

interface StageNoticeProps {
  icon?: ReactNode;
  title?: string;
  body?: ReactNode;
  action?: { label: string; onClick: () => void };
  /** Announces it to screen readers immediately. */
  role?: "alert" | "status";
}

/** Stands in place of a video, and covers whatever is below it. */
export function StageNotice({ icon, title, body, action, role }: StageNoticeProps) {
  return (
    <section
      role={role}
      data-theme="dark"
      className="absolute inset-0 z-25 grid place-items-center overflow-auto bg-stage p-6 text-ink"
    >
      <div className="flex max-w-[480px] flex-col items-center gap-2 text-center text-balance">
        {icon && <div className="mb-2 text-ink-muted">{icon}</div>}
        {title && <h1 className="text-h3">{title}</h1>}
        {body && <p className={title ? "text-ink-muted" : undefined}>{body}</p>}
        {action && (
          <Button className="mt-4" onClick={action.onClick}>
            {action.label}
          </Button>
        )}
      </div>
    </section>
  );
}
