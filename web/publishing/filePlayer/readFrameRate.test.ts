import { expect, test } from "vitest";
import { box, uint32s } from "../../../local/media/writeBoxes";
import { readFrameRate } from "./readFrameRate";

const film = (timescale: number, ...stts: [count: number, duration: number][]) => {
  const minf = box("minf", box("stbl", box("stts", uint32s(0, stts.length, ...stts.flat()))));
  const hdlr = box("hdlr", uint32s(0, 0), Buffer.from("vide"));
  return new File(
    [box("moov", box("trak", box("mdia", box("mdhd", uint32s(0, 0, 0, timescale)), hdlr, minf)))],
    "film.mov",
  );
};

test.each([
  ["a short last frame", film(24_000, [35_963, 1001], [1, 1]), 24_000 / 1001],
  ["a dropped frame", film(24_000, [9000, 1001], [1, 2002], [9000, 1001]), 24_000 / 1001],
  [
    "a timescale that rounds the durations",
    film(600, [39, 25], [1, 26], [39, 25], [1, 26], [1, 25]),
    24_000 / 1001,
  ],
])("the frame rate of a film with %s", async (_rule, file, rate) => {
  expect(await readFrameRate(file)).toBeCloseTo(rate, 5);
});
