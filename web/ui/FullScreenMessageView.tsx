import type { ReactNode } from "react";
import { Button } from "./Button";
import { mergeClassNames } from "./mergeClassNames";

interface FullScreenMessageViewProps {
  title: string;
  description: string;
  action?: { label: string; onClick?: () => void; disabled?: boolean };
  children?: ReactNode;
  className?: string;
}

export function FullScreenMessageView({
  title,
  description,
  action,
  children,
  className,
}: FullScreenMessageViewProps) {
  return (
    <main
      className={mergeClassNames(
        "fixed inset-0 grid place-items-center overflow-auto bg-page p-6",
        className,
      )}
    >
      <div className="flex max-w-[544px] flex-col items-center gap-2 text-center text-balance">
        <h1 className="text-h1 font-medium">{title}</h1>
        <p className="text-ink-muted">{description}</p>
        {children}
        {action && (
          <Button className="mt-6 w-60" disabled={action.disabled} onClick={action.onClick}>
            {action.label}
          </Button>
        )}
      </div>
    </main>
  );
}
