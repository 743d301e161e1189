import { useEffect, useState } from "react";
import { Spinner } from "../../ui/Spinner";

const TEXT_AFTER_MS = 3000;

interface StageCoverProps {
  text: string;
  /** Leaves the last frame visible. */
  isTransparent?: boolean;
}

/** A spinner while the video loads, with a text once that takes long. */
export function StageCover({ text, isTransparent }: StageCoverProps) {
  const [isLong, setLong] = useState(false);
  useEffect(() => {
    const timer = setTimeout(() => setLong(true), TEXT_AFTER_MS);
    return () => clearTimeout(timer);
  }, []);

  return (
    <div
      role="status"
      data-theme="dark"
      className={`absolute inset-0 z-20 grid place-items-center text-ink ${isTransparent ? "" : "bg-stage"}`}
    >
      <div className="flex flex-col items-center gap-3">
        <span className={isTransparent ? "rounded-full bg-glass p-3" : undefined}>
          <Spinner size={40} aria-hidden />
        </span>
        {/* The spinner stays where it is when the words come. */}
        <p className={`min-h-5 text-body-md ${isTransparent && isLong ? "rounded-md bg-glass px-2" : ""}`}>
          {isLong && text}
        </p>
      </div>
    </div>
  );
}
