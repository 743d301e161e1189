import { expect, test } from "vitest";
import { box, uint16s, uint32s } from "../../../local/media/writeBoxes";
import { opusInitSegment, PartCutter } from "../../../local/mediaServer/fragments";
import { classifySegment, extractOpusSamples, parseOpusTrackConfig } from "./opusSegments";

const init = opusInitSegment();
const config = parseOpusTrackConfig(init) ?? expect.fail("no Opus track");

/** A fragment of track 1 whose samples have no sizes of their own. */
function fragment({ count = 2, defaultSize = 0x40, time = [0, 0], track = 1 }) {
  const header = box("tfhd", uint32s(0x20018, track, 960, defaultSize));
  const run = (offset: number) => box("trun", uint32s(0x1, count, offset));
  const moof = (offset: number) =>
    box("moof", box("traf", header, box("tfdt", uint32s(0x1000000, ...time)), run(offset)));
  const samples = Buffer.from(Array.from({ length: 0x80 }, (_, index) => index));
  return Buffer.concat([moof(moof(0).length + 8), box("mdat", samples)]);
}

test("reads the track of an init segment, and tells segments apart", () => {
  expect(config).toMatchObject({ trackId: 1, timescale: 48_000, sampleRate: 48_000, channelCount: 2 });
  const kinds = [init, fragment({}), uint16s(1, 2, 3, 4)].map(classifySegment);
  expect(kinds).toEqual(["init", "media", "unknown"]);
  expect(parseOpusTrackConfig(fragment({}))).toBeNull();
});

test("returns the samples with their times, also those past 32 bits of ticks", () => {
  const samples = extractOpusSamples(fragment({ time: [1, 480] }), config);
  expect(samples.map(({ bytes }) => [bytes[0], bytes.length])).toEqual([
    [0, 0x40],
    [0x40, 0x40],
  ]);
  expect(samples.map(({ ptsSeconds }) => ptsSeconds)).toEqual(
    [2 ** 32 + 480, 2 ** 32 + 1440].map((at) => at / 48_000),
  );
  expect(samples[0]?.durationSeconds).toBe(0.02);
});

test.each([
  ["another track's run", { track: 2 }, 0],
  ["a count past the data", { count: 5 }, 2],
  ["billions of empty samples", { count: 0xffffffff, defaultSize: 0 }, 0],
])("stops at %s", (_fault, change, count) => {
  expect(extractOpusSamples(fragment(change), config)).toHaveLength(count);
});

test("reads what the media server writes", () => {
  const parts: Buffer[] = [];
  const cutter = new PartCutter(48_000, ({ bytes }) => parts.push(bytes));
  for (let time = 0; time < 48_000; time += 960)
    cutter.add({ time, isKey: true, data: Buffer.from([time / 960]) });
  const packets = parts.flatMap((part) => extractOpusSamples(part, config)).map(({ bytes }) => bytes[0]);
  expect(packets).toEqual(Array.from({ length: packets.length }, (_, index) => index));
  expect(packets.length).toBeGreaterThan(40);
});
