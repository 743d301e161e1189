import { expect, test, vi } from "vitest";
import { box, uint32s } from "../../../local/media/writeBoxes";
import { readFrameRate } from "./readFrameRate";
import { readRemoteFrameRate } from "./readRemoteFrameRate";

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

test("a film's frame rate is read from its URL, also from a header behind the video", async () => {
  const moov = new Uint8Array(await film(25_000, [100, 1000]).arrayBuffer());
  const bytes = Buffer.concat([box("ftyp", uint32s(0)), box("mdat", Buffer.alloc(300_000)), moov]);
  let received = 0;
  vi.stubGlobal("fetch", async (_url: string, { headers }: { headers: { Range: string } }) => {
    const [start = 0, last = 0] = (headers.Range.match(/\d+/g) ?? []).map(Number);
    const part = bytes.subarray(start, last + 1);
    received += part.length;
    const range = { "Content-Range": `bytes ${start}-${start + part.length - 1}/${bytes.length}` };
    return new Response(part, { status: 206, headers: range });
  });
  expect(await readRemoteFrameRate("/film.mp4", new AbortController().signal)).toBe(25);
  expect(received).toBeLessThan(bytes.length / 2);
  vi.unstubAllGlobals();
});
