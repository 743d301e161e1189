import { type ClassValue, clsx } from "clsx";
import { extendTailwindMerge } from "tailwind-merge";

const TEXT_STYLES = [
  "heading",
  "h1",
  "h2",
  "h3",
  "body-lg",
  "body-md",
  "body-sm",
  "body-xs",
  "overline-lg",
  "overline",
];

const LAYERS = ["mark", "cover", "notice", "controls", "raised", "floating", "wait", "menu", "gate"];

// Without the list a text style would pass for a text colour, and drop out beside one.
const merge = extendTailwindMerge({
  extend: {
    theme: { text: TEXT_STYLES, shadow: ["popover", "dialog"] },
    classGroups: { z: [{ z: LAYERS }] },
  },
});

/** Joins class names; of two utility classes that conflict the later one stays. */
export function mergeClassNames(...names: ClassValue[]): string {
  return merge(clsx(names));
}
