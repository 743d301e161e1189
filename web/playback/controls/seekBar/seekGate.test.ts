import { expect, it } from "vitest";
import { isSeekAllowed } from "./seekGate";

it.each([
  ["well behind the edge", 85, 100, true],
  ["close to the edge", 86, 100, false],
  ["close to the edge, but buffered", 20.5, 22, true],
  ["in the first half of a short ingest", 4, 8, true],
])("a target %s", (_where, target, ingestEdge, isAllowed) => {
  expect(isSeekAllowed({ target, ingestEdge, seekGated: true, buffered: [[10, 20]] })).toBe(isAllowed);
});
