import { useLayoutEffect, useRef, useState } from "react";
import { openExternally, openPlatformUrl } from "../platform/openExternally";
import { detectPlatform, Platform } from "../platform/platform";
import { mergeClassNames } from "./mergeClassNames";
import { QuorvaneWordmark } from "./QuorvaneWordmark";

/** Container width at which the wordmark has its full size. */
const FULL_WIDTH = 400;

function siteRoot({ protocol, hostname }: Pick<Location, "protocol" | "hostname">): string {
  return `${protocol}//${hostname.replace(/^app\./, "")}`;
}

async function openSite(): Promise<void> {
  const platform = detectPlatform();
  const url = siteRoot(window.location);
  if (platform !== Platform.ZOOM) return void openExternally(url, platform);
  await openPlatformUrl(url, platform).catch((error: unknown) =>
    console.error("Failed to open URL with Zoom SDK:", error),
  );
}

/** The wordmark as wide as its container, linked to the product's site. */
export function LogoSignature({ className }: { className?: string }) {
  const container = useRef<HTMLDivElement>(null);
  const mark = useRef<HTMLButtonElement>(null);
  const [size, setSize] = useState({ scale: 1, height: 0 });

  useLayoutEffect(() => {
    const element = container.current;
    if (!element) return;
    const measure = () => {
      const scale = Math.min(1, element.clientWidth / FULL_WIDTH);
      // A transform leaves the layout as it was: the container takes the height that is seen.
      setSize({ scale, height: (mark.current?.offsetHeight ?? 0) * scale });
    };
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    measure();
    return () => observer.disconnect();
  }, []);

  return (
    <div ref={container} className={mergeClassNames("w-full", className)} style={{ height: size.height }}>
      <button
        ref={mark}
        type="button"
        onClick={() => void openSite()}
        className="flex w-max origin-top-left rounded-md transition-opacity hover:opacity-60"
        style={{ transform: `scale(${size.scale})` }}
      >
        <QuorvaneWordmark />
      </button>
    </div>
  );
}
