import type { MouseEvent, ReactNode } from "react";
import { releaseFocusInClient } from "./heldSpace";
import { mergeClassNames } from "./mergeClassNames";
import { onFirstClick } from "./repeatedClicks";

interface ListRowProps {
  /** A 36 px tile: a `ListTile`, or an avatar. */
  tile?: ReactNode;
  name: ReactNode;
  more?: ReactNode;
  /** Without it the row is no button. */
  onSelect?: (event: MouseEvent) => void;
  /** The row that is playing or chosen now. */
  current?: boolean;
  disabled?: boolean;
  /** Buttons at the right end; a press on them does not select the row. */
  actions?: ReactNode;
  className?: string;
}

/**
 * A row with a thumbnail, two lines and actions. Its highlight extends past the text edge, so that tiles
 * line up with the content above.
 */
export function ListRow({
  tile,
  name,
  more,
  onSelect,
  current = false,
  disabled = false,
  actions,
  className,
}: ListRowProps) {
  const selectable = onSelect !== undefined && !disabled;
  const texts = (
    <>
      {tile}
      <span className="min-w-0 flex-1">
        <span className={mergeClassNames("block truncate font-medium", disabled && "text-ink-muted")}>
          {name}
        </span>
        {more && <span className="block truncate text-body-xs text-ink-muted">{more}</span>}
      </span>
    </>
  );
  const inner = "flex min-w-0 flex-1 items-center gap-3 rounded-md p-1.5 text-left";
  return (
    <div
      aria-current={current || undefined}
      data-current={current || undefined}
      className={mergeClassNames(
        "group/row flex min-h-12 items-center rounded-md pr-1.5 transition-colors",
        selectable && "hover:bg-hover",
        current && "bg-selected hover:bg-selected",
        className,
      )}
    >
      {onSelect ? (
        <button
          type="button"
          disabled={disabled}
          onClick={(event) => {
            releaseFocusInClient(event);
            onFirstClick(onSelect)(event);
          }}
          className={inner}
        >
          {texts}
        </button>
      ) : (
        <div className={inner}>{texts}</div>
      )}
      {actions}
    </div>
  );
}

interface ListTileProps {
  children: ReactNode;
  /** Lies over the tile while something is going on: a spinner, a failure. */
  veil?: ReactNode;
  /** A sign in the lower right corner. */
  corner?: ReactNode;
  className?: string;
}

export function ListTile({ children, veil, corner, className }: ListTileProps) {
  return (
    <span
      className={mergeClassNames(
        "relative grid size-9 shrink-0 place-items-center rounded-sm bg-control text-ink-muted group-data-current/row:bg-control-hover",
        className,
      )}
    >
      {children}
      {veil && (
        <span className="absolute inset-0 grid place-items-center rounded-sm bg-black/60 text-white">
          {veil}
        </span>
      )}
      {corner && (
        <span className="absolute -right-[3px] -bottom-[3px] grid size-3.5 place-items-center rounded-full bg-page text-ink">
          {corner}
        </span>
      )}
    </span>
  );
}
