import type { ComponentProps } from "react";
import { mergeClassNames } from "../../ui/mergeClassNames";

/** One of the wide buttons that stand side by side over the video. */
export function ToolbarButton({ className, ...rest }: ComponentProps<"button">) {
  return (
    <button
      type="button"
      className={mergeClassNames(
        "flex h-10 w-15 items-center justify-center gap-1.5 rounded-lg font-medium transition-colors",
        // Up to five of them and the loudspeaker stand side by side.
        "max-[400px]:w-11 max-[400px]:gap-0.5 hover:bg-hover aria-expanded:bg-selected",
        className,
      )}
      {...rest}
    />
  );
}
