import { expect, test } from "vitest";
import { box, uint32s } from "../../../local/media/writeBoxes";
import { hasTransformedVideoTrack } from "./trackMatrix";

test.each([
  ["a translation", [65536, 0, 0, 0, 65536, 0, 9, 9], false],
  ["a rotation", [0, 65536, 0, -65536, 0], true],
  ["a mirror", [-65536, 0, 0, 0, 65536], true],
])("%s as the track's matrix", (_rule, matrix, isTransformed) => {
  const mdia = box("mdia", box("hdlr", uint32s(0, 0), Buffer.from("vide")));
  const moov = box("moov", box("trak", box("tkhd", Buffer.alloc(40), uint32s(...matrix)), mdia));
  expect(hasTransformedVideoTrack(moov)).toBe(isTransformed);
});
