import { expect, test } from "vitest";
import { testTrack } from "../../../local/media/testTrack";
import type { MovTrack } from "../container/sampleTable";
import { colourPatchArgs } from "./colourPatch";

const named = (primaries: number, transfer: number, matrix: number, fullRange = false) => ({
  colour: { primaries, transfer, matrix, fullRange },
});
const HD = { width: 1280, height: 720 };

test.each<[rule: string, track: Partial<MovTrack>, colours: string | undefined]>([
  ["SD that names no colours is BT.601", { width: 720, height: 576 }, "6 6 6"],
  ["HD is BT.709, as browsers assume", HD, undefined],
  ["HD with the full range is named BT.709", { ...HD, ...named(2, 2, 2, true) }, "1 1 1"],
  ["what is named stays", named(1, 2, 6), "1 6 6"],
  ["all named", named(5, 6, 5), undefined],
  ["HDR without a transfer function is left alone", { ...HD, ...named(9, 2, 9) }, undefined],
])("%s", (_rule, track, colours) => {
  expect(
    colourPatchArgs(testTrack(track))[0]
      ?.match(/\d+(?=:|$)/g)
      ?.join(" "),
  ).toBe(colours);
});
