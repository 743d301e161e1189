import { splitFileNameForTruncation } from "../lib/fileNames";
import { mergeClassNames } from "./mergeClassNames";

/**
 * Cuts a long name in its middle: version and extension stay visible. The two halves are drawn from
 * attributes, and the name stands in the page once and whole, for screen readers and for searches.
 */
export function FileName({ name, className }: { name: string; className?: string }) {
  const { truncatable, suffix } = splitFileNameForTruncation(name);
  return (
    <span className={mergeClassNames("relative flex min-w-0", className)} title={name}>
      <span className="sr-only">{name}</span>
      <span
        aria-hidden
        data-text={truncatable}
        className="overflow-hidden text-ellipsis whitespace-pre before:content-[attr(data-text)]"
      />
      <span
        aria-hidden
        data-text={suffix}
        className="shrink-0 whitespace-pre before:content-[attr(data-text)]"
      />
    </span>
  );
}
