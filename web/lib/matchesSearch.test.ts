import { expect, it } from "vitest";
import { matchesSearch } from "./matchesSearch";

it.each([
  ["Schlu\u0308ssel.mov", " schl\u00fcss", true],
  ["\u30ac\u30e9\u30b9.mov", "\u30ab\u3099", true],
  ["Schluss.mov", "schl\u00fcss", false],
  [undefined, "", false],
])("in %s, a search for %s finds: %s", (text, search, expected) => {
  expect(matchesSearch(text, search)).toBe(expected);
});
