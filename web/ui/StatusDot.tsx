import { mergeClassNames } from "./mergeClassNames";

const TONES = {
  off: "bg-ink-disabled",
  success: "bg-success",
  warning: "bg-warning",
  danger: "bg-danger",
  live: "bg-live",
};

/** Decorative: the text beside it says the same. */
export function StatusDot({ tone = "off", className }: { tone?: keyof typeof TONES; className?: string }) {
  return (
    <span
      aria-hidden
      className={mergeClassNames("inline-block size-2 shrink-0 rounded-full", TONES[tone], className)}
    />
  );
}
