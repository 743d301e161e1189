import { useEffect, useState } from "react";
import { Spinner } from "../../ui/Spinner";

const TEXT_AFTER_MS = 3000;

export const LOADING_STREAM_TEXT = "Loading remote stream…";

interface StageCoverProps {
  text: string;
  /** A second line. */
  reason?: string;
  /** Leaves the last frame visible. */
  isTransparent?: boolean;
  /** The wait is known to be long: a large spinner, and the text at once. */
  isLong?: boolean;
  /** A shorter wait shows nothing. */
  delayMs?: number;
}

/** A spinner while the video loads, with a text once that takes long. */
export function StageCover({ text, reason, isTransparent, isLong, delayMs = 0 }: StageCoverProps) {
  const isShown = useHasWaited(delayMs);
  const hasText = useHasWaited(TEXT_AFTER_MS) || isLong;
  if (!isShown) return null;
  return (
    <div
      role="status"
      data-theme="dark"
      className={`pointer-events-none absolute inset-0 z-cover grid place-items-center text-ink ${isTransparent ? "" : "bg-stage"}`}
    >
      <div className="flex flex-col items-center gap-3">
        <span className={isTransparent ? "rounded-full bg-glass p-3" : undefined}>
          <Spinner size={isLong ? 80 : 40} aria-hidden />
        </span>
        {/* The spinner stays where it is when the words come. */}
        <p
          className={`min-h-5 text-center text-body-md ${isTransparent && hasText ? "rounded-md bg-glass px-2" : ""} ${hasText && reason ? "-mb-5" : ""}`}
        >
          {hasText && text}
          {hasText && reason && <span className="block">{reason}</span>}
        </p>
      </div>
    </div>
  );
}

function useHasWaited(delayMs: number): boolean {
  const [hasWaited, setWaited] = useState(false);
  useEffect(() => {
    if (delayMs === 0) return;
    const timer = setTimeout(() => setWaited(true), delayMs);
    return () => clearTimeout(timer);
  }, [delayMs]);
  return hasWaited || delayMs === 0;
}
