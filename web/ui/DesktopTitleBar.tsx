import { Children, type ReactNode } from "react";
import { getOperatingSystem } from "../platform/platform";
import { mergeClassNames } from "./mergeClassNames";

interface DesktopTitleBarProps {
  title?: string;
  /** Actions; everything else of the bar drags the window. */
  children?: ReactNode;
  className?: string;
}

/** The system's own window buttons lie on the bar: at the left on macOS, at the right elsewhere. */
export function DesktopTitleBar({ title, children, className }: DesktopTitleBarProps) {
  const isMac = getOperatingSystem() === "macOS";
  return (
    <header
      className={mergeClassNames(
        "flex h-[46px] shrink-0 items-center border-b border-line [-webkit-app-region:drag]",
        isMac ? "pl-20" : "flex-row-reverse pr-20",
        className,
      )}
    >
      {title && <h1 className="text-body-md font-semibold">{title}</h1>}
      {children && (
        <div
          className={mergeClassNames(
            "flex min-w-0 items-center gap-4 [-webkit-app-region:no-drag]",
            isMac ? "ml-auto pr-6" : "mr-auto pl-4",
          )}
        >
          {/* Reordered in the markup and not by style, because the Tab key follows the markup. */}
          {isMac ? children : Children.toArray(children).reverse()}
        </div>
      )}
    </header>
  );
}
