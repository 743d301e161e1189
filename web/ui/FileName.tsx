import { splitFileNameForTruncation } from "../lib/fileNames";
import { mergeClassNames } from "./mergeClassNames";

/** Hebrew, Arabic and the other scripts that run from right to left. */
const RIGHT_TO_LEFT = /[\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufefc]/;
const DRAWN = "whitespace-pre before:content-[attr(data-text)]";

/** In two about equal parts, if possible after a separator. */
function halvesOf(name: string): [string, string] {
  const characters = Array.from(name);
  const middle = Math.ceil(characters.length / 2);
  const near = [0, 1, -1, 2, -2, 3, -3].map((offset) => middle + offset);
  const cut = near.find((at) => /[\s_.-]/.test(characters[at - 1] ?? "")) ?? middle;
  return [characters.slice(0, cut).join(""), characters.slice(cut).join("")];
}

/**
 * A name that is longer than its line takes two, as versions of a shot often differ in the middle. Beyond that, both lines
 * are shortened, and the extension stays visible. The parts are drawn from attributes, and the name stands in the page
 * once and whole, for screen readers and for searches.
 */
export function FileName({ name, className }: { name: string; className?: string }) {
  const common = { title: name, dir: "auto", translate: "no" } as const;
  // Parts of a word would lose the joined forms of its letters.
  if (RIGHT_TO_LEFT.test(name)) {
    return (
      <span
        {...common}
        className={mergeClassNames("line-clamp-2 whitespace-normal wrap-anywhere", className)}
      >
        {name}
      </span>
    );
  }
  // macOS stores an accent as a character of its own, which must not be cut off its letter.
  const [first, second] = halvesOf(name.normalize());
  const { truncatable, suffix } = splitFileNameForTruncation(second);
  return (
    <span {...common} className={mergeClassNames("relative flex min-w-0 flex-wrap", className)}>
      <span className="sr-only">{name}</span>
      <span aria-hidden data-text={first} className={`max-w-full overflow-hidden text-ellipsis ${DRAWN}`} />
      <span aria-hidden className="flex max-w-full">
        <span data-text={truncatable} className={`overflow-hidden text-ellipsis ${DRAWN}`} />
        <span data-text={suffix} className={`shrink-0 ${DRAWN}`} />
      </span>
    </span>
  );
}
