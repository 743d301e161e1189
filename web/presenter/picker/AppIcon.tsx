import { useState } from "react";
import { initials } from "../../lib/formatters";
import { mergeClassNames } from "../../ui/mergeClassNames";

interface AppIconProps {
  /** Data URL. */
  image: string | null | undefined;
  appName: string;
  className?: string;
}

/** The icon, or the application's first letter when there is none to show. */
export function AppIcon({ image, appName, className }: AppIconProps) {
  const [broken, setBroken] = useState<string | null>(null);
  if (image?.startsWith("data:") && image !== broken) {
    return (
      <img
        src={image}
        alt=""
        draggable={false}
        className={mergeClassNames("object-contain", className)}
        onError={() => {
          console.warn("[ScreenShareSelector] Failed to load thumbnail for:", appName);
          setBroken(image);
        }}
      />
    );
  }
  return (
    <span aria-hidden className={mergeClassNames("grid place-items-center font-semibold", className)}>
      {initials(appName)}
    </span>
  );
}
