import { expect, test } from "vitest";
import { box, hex, uint32s } from "../../../local/media/writeBoxes";
import { parseMoov } from "./parseMoov";
import { type MovTrack, sampleCount, sampleOffsetsRange } from "./sampleTable";

const table = (type: string, ...entries: number[][]) =>
  box(type, uint32s(0, entries.length, ...entries.flat()));
const stsd = (entry: Buffer) => box("stsd", uint32s(0, 1), entry);
const visual = (type: string, ...children: Buffer[]) =>
  stsd(box(type, Buffer.alloc(24), hex("0780 0438"), Buffer.alloc(50), ...children));
/** Stereo, 16 bits, 48 kHz. */
const sound = (type: string, ...children: Buffer[]) =>
  stsd(box(type, Buffer.alloc(16), hex("0002 0010 0000 0000 bb80 0000"), ...children));
const chan = (tag: number, bitmap: number, ...labels: number[]) =>
  box("chan", uint32s(0, tag, bitmap, labels.length, ...labels.flatMap((label) => [label, 0, 0, 0, 0])));
const esds = (specificInfo: string) => {
  const info = hex(specificInfo);
  const config = Buffer.concat([hex("40"), Buffer.alloc(12), info]);
  return box("esds", uint32s(0), hex("03 80808040 0001 00 04"), Buffer.of(config.length), config);
};

async function parse(handler: string, tables: Buffer[], edits: number[][] = []): Promise<MovTrack> {
  const mdia = box(
    "mdia",
    box("hdlr", uint32s(0, 0), Buffer.from(handler)),
    box("minf", box("stbl", ...tables)),
  );
  const trak = box("trak", box("edts", table("elst", ...edits)), mdia);
  const { tracks } = await parseMoov(box("moov", box("mvhd", uint32s(0, 0, 0, 600)), trak));
  return tracks[0] as MovTrack;
}

test.each<[rule: string, handler: string, entry: Buffer, details: Partial<MovTrack>]>([
  [
    "Dolby Vision",
    "vide",
    visual("dvh1", box("dvvC", hex("0100 1135 10"))),
    { width: 1920, height: 1080, dolbyVision: { profile: 8, level: 38, blCompatibilityId: 1 } },
  ],
  [
    "an ICC profile does not hide the colour box behind it",
    "vide",
    visual(
      "apch",
      box("colr", Buffer.from("prof"), Buffer.alloc(8)),
      box("colr", Buffer.from("nclx"), hex("0009 0012 0001 80")),
    ),
    { colour: { primaries: 9, transfer: 18, matrix: 1, fullRange: true } },
  ],
  [
    "a truncated SPS costs only the colour",
    "vide",
    visual("hvc1", box("hvcC", hex("0102"), Buffer.alloc(14), hex("fd fa 00000000 01 21 0001 0040 4201"))),
    { videoProfileIdc: 2, chromaFormatIdc: 1, videoBitDepth: 10, colour: undefined },
  ],
  ["AV1 in 12 bits", "vide", visual("av01", box("av1C", hex("8140 6000"))), { videoBitDepth: 12 }],
  [
    "AAC's own channel count wins",
    "soun",
    sound("mp4a", esds("05 02 11b0")),
    { aacObjectType: 2, channelCount: 6 },
  ],
  [
    "AAC whose layout has no number",
    "soun",
    sound("mp4a", esds("05 02 1180")),
    { isAacLayoutInStream: true },
  ],
  [
    "an escaped AAC object type",
    "soun",
    sound("mp4a", esds("05 03 f94640")),
    { aacObjectType: 42, channelCount: 2 },
  ],
  [
    "no decoder-specific info",
    "soun",
    sound("mp4a", esds("")),
    { audioObjectType: 64, aacObjectType: undefined },
  ],
  ["PCM without a channel layout", "soun", sound("sowt"), { hasUnlabelledChannels: true }],
  ["discrete channels", "soun", sound("sowt", chan(0x930008, 0)), { hasUnlabelledChannels: true }],
  ["a layout with a name", "soun", sound("sowt", chan(0x7f0008, 0)), { hasUnlabelledChannels: false }],
  ["a bitmap of speakers", "soun", sound("sowt", chan(0x10000, 0x3f)), { hasUnlabelledChannels: false }],
  ["left and right", "soun", sound("sowt", chan(0, 0, 1, 2)), { hasUnlabelledChannels: false }],
  ["left and a mono channel", "soun", sound("sowt", chan(0, 0, 1, 42)), { hasUnlabelledChannels: true }],
])("sample entry: %s", async (_rule, handler, entry, details) => {
  expect(await parse(handler, [entry])).toMatchObject(details);
});

test("more than ten million PCM samples are located on demand, beyond 4 GiB too", async () => {
  const track = await parse("soun", [
    sound("sowt"),
    box("stsz", uint32s(0, 1, 10_000_001)),
    table("stsc", [1, 10_000_000, 1], [2, 1, 1]),
    table("co64", [0, 500], [1, 7]),
  ]);
  expect([sampleCount(track), track.stsz.length]).toEqual([10_000_001, 0]);
  expect(sampleOffsetsRange(track, 9_999_999, 10_000_001)).toEqual([500 + 9_999_999 * 4, 2 ** 32 + 7]);
});

test("samples that lie in no chunk get no offset", async () => {
  const track = await parse("vide", [
    box("stsz", uint32s(0, 0, 4_000_000_000, 10, 20, 30, 40, 50)),
    table("stsc", [1, 2, 1], [2, 1, 1], [9, 4_000_000_000, 1]),
    table("stco", [100], [700]),
  ]);
  expect([track.stsz.length, ...track.sampleOffsets]).toEqual([5, 100, 110, 700]);
});

test.each([
  ["xd55", [0, 12, 24]],
  ["avc1", [0, 24]],
])(
  "%s starts at the keyframes %j: those of open GOPs count unless the video is copied",
  async (type, keyframes) => {
    const tables = [visual(type), table("stss", [1], [25]), table("stps", [13])];
    expect((await parse("vide", tables)).keyframeSamples).toEqual(keyframes);
  },
);

test("empty edits delay the track, and composition offsets are signed", async () => {
  const edits = [
    [300, -1, 0],
    [900, 1001, 0],
    [1200, -1, 0],
    [600, 9000, 0],
  ];
  expect(await parse("vide", [table("ctts", [3, -200])], edits)).toMatchObject({
    editMediaTime: 1001,
    editDelaySec: 0.5,
    edits: [
      { start: 1001, shownAtSec: 0.5 },
      { start: 9000, shownAtSec: 4 },
    ],
    ctts: [{ count: 3, duration: -200 }],
  });
});
