import { expect, it } from "vitest";
import { decodeIndexRanges, encodeIndexRanges } from "./indexRanges";

it.each<[number[], string]>([
  [[3, 1, 2, 2, 7, -1, 1.5], "1-3,7"],
  [[10, 9, 2], "2,9-10"],
  [[], ""],
])("encodes %j as %j", (indices, text) => expect(encodeIndexRanges(indices)).toBe(text));

it.each<[string, number | undefined, number[]]>([
  ["0-3, 7,9-10", undefined, [0, 1, 2, 3, 7, 9, 10]],
  ["0-2,5,x,9-12", 11, [0, 1, 2, 5, 9, 10]],
  ["x,5-3,2,12-20", 10, [2]],
  ["", undefined, []],
])("decodes %j below %s", (text, limit, indices) => expect(decodeIndexRanges(text, limit)).toEqual(indices));
