import type { ReactNode } from "react";
import { Badge } from "../../ui/Badge";
import { Spinner } from "../../ui/Spinner";
import { AppIcon } from "./AppIcon";

/** As high as some rows and a part of the next, which shows that there are more. */
export function WindowGrid({ children }: { children: ReactNode }) {
  return (
    <div className="-mx-2.5 -my-1 grid max-h-[300px] grid-cols-2 gap-1 overflow-y-auto p-1 min-[480px]:max-h-[460px] min-[480px]:grid-cols-3">
      {children}
    </div>
  );
}

export function LoadingWindowsNote() {
  return (
    <p role="status" className="flex h-40 items-center justify-center gap-2 text-ink-muted">
      <Spinner size={16} aria-hidden />
      Loading...
    </p>
  );
}

interface WindowTileProps {
  label: string;
  /** A whole screen has none, and no icon. */
  appName?: string;
  /** Data URLs. */
  thumbnail: string | null | undefined;
  icon?: string | null;
  isChosen: boolean;
  /** How many windows the tile stands for. */
  count?: number;
  isClosed?: boolean;
  onClick: () => void;
}

export function WindowTile({
  label,
  appName,
  thumbnail,
  icon,
  isChosen,
  count = 1,
  isClosed = false,
  onClick,
}: WindowTileProps) {
  return (
    <button
      type="button"
      aria-pressed={isChosen}
      title={label}
      disabled={isClosed}
      onClick={onClick}
      className="group flex min-w-0 flex-col gap-1.5 rounded-md p-1.5 text-left transition-colors enabled:hover:bg-hover aria-pressed:bg-selected disabled:opacity-40"
    >
      <span
        data-theme="dark"
        className="relative grid aspect-video w-full place-items-center overflow-hidden bg-stage text-ink"
      >
        {thumbnail?.startsWith("data:") ? (
          <AppIcon image={thumbnail} appName={appName ?? label} className="size-full text-h2" />
        ) : (
          <AppIcon image={icon} appName={appName ?? label} className="size-12 text-h2" />
        )}
        {count > 1 && (
          <Badge isRounded className="absolute top-1 right-1">
            <span className="sr-only">, windows: </span>
            {count}
          </Badge>
        )}
      </span>
      <span className="flex w-full items-start gap-1.5 text-body-xs text-ink-muted group-aria-pressed:font-medium group-aria-pressed:text-ink">
        {appName && <AppIcon image={icon} appName={appName} className="size-4 shrink-0 text-[11px]" />}
        <span className="line-clamp-2 min-w-0 wrap-anywhere">{label}</span>
      </span>
    </button>
  );
}

/** The desktop app leaves some programs out, and the systems list neither windows in full screen nor minimised ones. */
export function MissingWindowNote() {
  return (
    <p className="text-body-xs text-ink-muted">
      Is a window missing? Take it out of full screen, or restore it, and come back. Menus and dialogs are
      windows of their own. Editing, grading and 3D programs can't be picked here: in the meeting, "File
      buffer" offers every window.
    </p>
  );
}
