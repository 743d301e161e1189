import { Badge } from "./Badge";
import { LockGlyph } from "./LockGlyph";
import { mergeClassNames } from "./mergeClassNames";

/** "full" lies over the preview of a protected file. */
export function DrmBadge({ size = "small", className }: { size?: "small" | "full"; className?: string }) {
  return (
    <Badge
      variant="secondary"
      data-theme={size === "full" ? "dark" : undefined}
      className={mergeClassNames(
        size === "full" && "h-[22px] border border-line bg-glass px-2 text-body-xs font-medium text-ink",
        className,
      )}
    >
      <LockGlyph />
      DRM
    </Badge>
  );
}
