import type { CSSProperties, ReactNode } from "react";
import { generateAvatarColor } from "./colorGenerator";
import { mergeClassNames } from "./mergeClassNames";

interface AvatarProps {
  /** Its first letter is shown. */
  name?: string | null;
  /** What the colour comes from: the person's id, else the e-mail; without one the avatar is grey. */
  colorKey?: string | null;
  size?: number;
  /** Instead of the letter. */
  children?: ReactNode;
  className?: string;
}

/** The person's colour is mixed into grey, so that a long list stays calm. */
export function Avatar({ name, colorKey, size = 32, children, className }: AvatarProps) {
  const own = colorKey ? generateAvatarColor(colorKey) : "var(--control)";
  return (
    <span
      aria-hidden
      className={mergeClassNames(
        "grid shrink-0 select-none place-items-center rounded-full font-semibold",
        className,
      )}
      style={
        {
          width: size,
          height: size,
          fontSize: Math.max(11, Math.round(size * 0.42)),
          background: `color-mix(in oklab, ${own} 24%, var(--control))`,
          color: `color-mix(in oklab, ${colorKey ? own : "var(--ink)"} 20%, var(--ink))`,
        } as CSSProperties
      }
    >
      {children ?? (Array.from(name?.trim() ?? "")[0] ?? "?").toUpperCase()}
    </span>
  );
}
