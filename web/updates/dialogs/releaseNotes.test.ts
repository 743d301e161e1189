import { expect, test } from "vitest";
import { parseReleaseNotes } from "./releaseNotes";

const NOTES = `# Release notes
## V4.0.40
- Not this one
## v4.0.4
- Untitled
**Fixes**
- Fixed
Prose is skipped.
## Known issues
### New
- Added
## 4.0.3
- Older
---
- After the rule`;

test.each([
  ["4.0.4", { "": ["Untitled"], Fixes: ["Fixed"], New: ["Added"] }],
  ["4.0.3", { "": ["Older"] }],
  ["4.0", {}],
])("reads only the section of %s, with either line ending", (version, expected) => {
  const groups = Object.entries(expected).map(([title, items]) => ({ title, items }));
  expect(parseReleaseNotes(NOTES, version)).toEqual(groups);
  expect(parseReleaseNotes(NOTES.replaceAll("\n", "\r\n"), version)).toEqual(groups);
});
