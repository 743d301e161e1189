import { X } from "lucide-react";
import type { ReactNode } from "react";
import { Button } from "./Button";
import { IconButton } from "./IconButton";
import { exceptSecondClick } from "./repeatedClicks";

export interface ToastAction {
  label: string;
  onClick: () => void;
  primary?: boolean;
}

interface ToastTexts {
  title: string;
  message?: string;
}

function Texts({ title, message }: ToastTexts) {
  return (
    <>
      <p className="text-body-md font-medium wrap-anywhere">{title}</p>
      {message && <p className="text-body-xs whitespace-pre-line text-ink-muted wrap-anywhere">{message}</p>}
    </>
  );
}

export function ToastBody({ icon, ...texts }: ToastTexts & { icon?: ReactNode }) {
  return (
    <div className="flex gap-3">
      {icon && <span className="mt-px shrink-0">{icon}</span>}
      <div className="min-w-0 flex-1">
        <Texts {...texts} />
      </div>
    </div>
  );
}

/** For a toast whose own click does something else. */
export const ToastCloseButton = ({ closeToast }: { closeToast(): void }) => (
  <IconButton
    label="Close"
    size="sm"
    className="absolute top-2.5 right-2.5"
    onClick={(event) => {
      event.stopPropagation();
      closeToast();
    }}
  >
    <X size={16} />
  </IconButton>
);

export function ActionToastBody({
  leading,
  actions,
  ...texts
}: ToastTexts & { leading?: ReactNode; actions: ToastAction[] }) {
  return (
    <div className="flex gap-3">
      {leading && <span className="shrink-0">{leading}</span>}
      <div className="min-w-0 flex-1">
        <Texts {...texts} />
        <div className="mt-3 flex flex-wrap justify-end gap-2">
          {actions.map(({ label, onClick, primary }) => (
            <Button
              key={label}
              size="sm"
              variant={primary ? "primary" : "secondary"}
              onClick={exceptSecondClick(onClick)}
            >
              {label}
            </Button>
          ))}
        </div>
      </div>
    </div>
  );
}
