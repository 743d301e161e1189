import { expect, test } from "vitest";
import { box, hex, uint32s } from "../../../local/media/writeBoxes";
import { normalizeAacChannelLayout } from "./aacChannelLayout";

const bits = (value: number, width: number) => value.toString(2).padStart(width, "0");

/** An MP4 with AAC-LC whose PCE has this layout; `tags` are those of its elements. */
function fileWith(layout: string, tags = [0, 1, 2, 3, 4, 5]): File {
  const [front = "", side = "", back = "", lfe] = layout.split("|");
  const counts = [front, side, back].map(({ length }) => bits(length, 4)).join("");
  const elements = [...(front + side + back)].map(
    (kind, at) => (kind === "C" ? "1" : "0") + bits(tags[at] ?? 0, 4),
  );
  const text = `0001000110000000${bits(0b01_0011, 10)}${counts}${bits(Number(lfe), 2)}${bits(0, 10)}${elements.join("")}`;
  const config = Buffer.from(
    (text.padEnd(96, "1").match(/.{8}/g) ?? []).map((byte) => Number.parseInt(byte, 2)),
  );
  const esds = box("esds", uint32s(0), hex("03 20 0001 00 04 1b 40"), Buffer.alloc(12), hex("05 0c"), config);
  const entry = box("mp4a", Buffer.alloc(16), hex("0006 0010 0000 0000 bb80 0000"), esds);
  const stbl = box("stbl", box("stsd", uint32s(0, 1), entry));
  const mdia = box("mdia", box("hdlr", uint32s(0, 0), Buffer.from("soun")), box("minf", stbl));
  return new File(
    [box("ftyp", uint32s(1)), box("moov", box("trak", mdia)), box("mdat", uint32s(7))],
    "mix.mp4",
  );
}

test.each([
  ["CS||C|1", "SC||C|1", [1, 0, 2]],
  ["SC||CC|0", "SC|C|C|0", [0, 1, 2, 3]],
  ["SC|S|C|0", "SC||CS|0", [0, 1, 3, 2]],
  ["SC|C||1", "SC||C|1", [0, 1, 2]],
])("repairs %s to %s and changes no other bit", async (layout, repaired, tags) => {
  const { file, ...info } = await normalizeAacChannelLayout(fileWith(layout));
  expect(info).toMatchObject({ pceLayout: layout, reason: `pce-to-${repaired}`, safariDecodes: true });
  const bytesOf = async (blob: Blob | null) => blob && Buffer.from(await blob.arrayBuffer()).toString("hex");
  expect(await bytesOf(file)).toBe(await bytesOf(fileWith(repaired, tags)));
});

test.each([
  ["SC||C|1", "pce-decodes", true],
  ["SC|C|C|1", "pce-unknown-layout", false],
  ["SS|||0", "pce-unknown-layout", false],
])("leaves %s as it is: %s", async (layout, reason, safariDecodes) => {
  expect(await normalizeAacChannelLayout(fileWith(layout))).toMatchObject({
    reason,
    safariDecodes,
    file: null,
  });
});
