/*
 * Checks the import rules on made-up sources: one file at a time against floors and roots, then
 * several together for cycles between subfolders. Paths and sources are passed as text, so none of
 * these files has to exist.
 */
import { expect, test } from "vitest";
import { findLayerViolations, findSubfolderCycles } from "./layers";

const from = (specifier: string) => `import { a } from "${specifier}";`;

// Each row holds a title, the importing file, its source and a part of the expected message, or
// undefined where the import is allowed. The unknown folder is reported even for an empty source,
// because the file's own place is checked before its imports.
test.each([
  ["downwards", "web/meeting/stage/a.ts", from("../../playback/sync/b"), undefined],
  ["within a folder", "web/meeting/stage/a.ts", from("../session/b"), undefined],
  ["a subfolder named like a higher floor", "web/media/a.ts", from("./shell/b"), undefined],
  ["a fixture in a test", "web/media/a.test.ts", from("../../local/b"), undefined],
  ["upwards", "web/api/a.ts", from("../realtime/b"), "realtime is above api"],
  ["upwards by a detour", "web/api/a.ts", from("../lib/../shell/b"), "shell is above api"],
  ["upwards on demand", "web/ui/a.tsx", `lazy(() => ${"import"}("../meeting/b"))`, "meeting is above ui"],
  [
    "into a folder's own files",
    "web/meeting/a.ts",
    from("../streaming/store/presentationSetters"),
    "web/streaming/sources",
  ],
  ["within a floor", "web/meeting/a.ts", from("../presenter/b"), "same floor"],
  ["from an unknown folder", "web/hooks/a.ts", "", "on no floor"],
  ["the desktop process from the page", "web/shell/a.ts", from("../../src/main/b"), "cannot import src/main"],
  ["the tools from a stand-in", "local/engine/a.ts", from("../../tools/b"), "cannot import tools"],
])("%s", (_name, file, source, message) => {
  expect(findLayerViolations(file, source)).toEqual(message ? [expect.stringContaining(message)] : []);
});

test("subfolders that import each other by way of a third are named, the folder's top is not", () => {
  // Stage, live and streams form a ring. Strip only leads into it: its way back would pass through
  // room.ts, which lies in no subfolder and is skipped.
  const violations = findSubfolderCycles(
    new Map([
      ["web/meeting/stage/a.ts", from("../live/b")],
      ["web/meeting/live/b.ts", from("../streams/c")],
      ["web/meeting/streams/c.ts", from("../stage/a")],
      ["web/meeting/strip/d.ts", from("../stage/a") + from("../room")],
      ["web/meeting/room.ts", from("./strip/d")],
    ]),
  );
  expect(violations.map((line) => line.split(":")[0])).toEqual([
    "web/meeting/stage/a.ts",
    "web/meeting/live/b.ts",
    "web/meeting/streams/c.ts",
  ]);
});
