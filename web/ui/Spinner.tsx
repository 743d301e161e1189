import type { ComponentProps } from "react";
import { mergeClassNames } from "./mergeClassNames";

interface SpinnerProps extends Omit<ComponentProps<"svg">, "color"> {
  size?: number;
  color?: string;
}

const RING = "origin-center animate-ring motion-reduce:[animation-duration:3.6s]";

export function Spinner({ size = 24, color = "currentColor", className, ...rest }: SpinnerProps) {
  return (
    // biome-ignore lint/a11y/noSvgWithoutTitle: a hidden one stands beside words that say the same
    <svg
      role="img"
      viewBox="0 0 44 44"
      width={size}
      height={size}
      fill="none"
      stroke={color}
      strokeWidth={size < 32 ? 4 : 3}
      className={mergeClassNames("shrink-0", className)}
      {...rest}
    >
      {!rest["aria-hidden"] && <title>Loading...</title>}
      <circle cx="22" cy="22" r="20" className={RING} />
      <circle
        cx="22"
        cy="22"
        r="20"
        className={`${RING} [animation-delay:-0.9s] motion-reduce:[animation-delay:-1.8s]`}
      />
    </svg>
  );
}
