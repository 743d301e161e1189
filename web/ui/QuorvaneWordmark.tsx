import type { CSSProperties } from "react";
import { isSafari } from "../platform/platform";
import { useTheme } from "../stores/themeState";
import { mergeClassNames } from "./mergeClassNames";

interface QuorvaneWordmarkProps {
  className?: string;
  imageClassName?: string;
  style?: CSSProperties;
}

export function QuorvaneWordmark({ className, imageClassName, style }: QuorvaneWordmarkProps) {
  const { theme } = useTheme();
  // Safari draws a scaled vector image blurred.
  const format = isSafari() ? "png" : "svg";
  return (
    <span className={mergeClassNames("inline-flex items-center gap-5", className)} style={style}>
      <img
        src={`/themed/${theme}/tessavon-icon-logo.${format}`}
        alt=""
        className={mergeClassNames("size-[84px] shrink-0", imageClassName)}
      />
      <span className="flex flex-col items-start gap-1 whitespace-nowrap">
        <span className="text-[60px]/[56px] font-semibold tracking-[-0.02em]">Quorvane</span>
        <span className="pl-1 text-[19px]/6 font-medium tracking-[0.08em] text-ink-muted">BY TESSAVON</span>
      </span>
    </span>
  );
}
