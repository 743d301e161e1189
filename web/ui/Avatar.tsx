import type { CSSProperties, ReactNode } from "react";
import { generateAvatarColor } from "./colorGenerator";
import { mergeClassNames } from "./mergeClassNames";

interface AvatarProps {
  /** Its first letter is shown. */
  name?: string | null;
  /** What the colour comes from: the person's id, else the e-mail; without one the avatar is grey. */
  colorKey?: string | null;
  /** Instead of the key's. */
  color?: string;
  size?: number;
  /** Instead of the letter. */
  children?: ReactNode;
  className?: string;
}

/** The person's colour is mixed into grey, so that a long list stays calm. */
export function Avatar({ name, colorKey, color, size = 32, children, className }: AvatarProps) {
  const own = color ?? (colorKey && generateAvatarColor(colorKey));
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
          background: `color-mix(in oklab, ${own || "var(--control)"} 24%, var(--control))`,
          color: `color-mix(in oklab, ${own || "var(--ink)"} 20%, var(--ink))`,
        } as CSSProperties
      }
    >
      {children || (Array.from(name?.trim() ?? "")[0] ?? "?").toUpperCase()}
    </span>
  );
}
