import { expect, test } from "vitest";
import { box, uint32s } from "../../../local/media/writeBoxes";
import { scanTopLevelAtoms } from "./scanTopLevelAtoms";

const ftyp = box("ftyp", Buffer.alloc(8));
const moov = box("moov", Buffer.alloc(12));
const header = (size: number, type: string) => Buffer.concat([uint32s(size), Buffer.from(type)]);
const endlessMdat = (payloadSize: number) => Buffer.concat([header(0, "mdat"), Buffer.alloc(payloadSize, 7)]);

test.each<
  [rule: string, parts: Buffer<ArrayBuffer>[], moovAt: number | undefined, mdatSize: number | undefined]
>([
  ["a 64-bit size", [ftyp, header(1, "mdat"), uint32s(0, 26), Buffer.alloc(10), moov], 42, 26],
  [
    "a 64-bit size below its own header ends the walk",
    [ftyp, header(1, "mdat"), uint32s(0, 9), moov],
    undefined,
    undefined,
  ],
  ["an mdat of size 0 ends where the moov at the tail begins", [ftyp, endlessMdat(30), moov], 54, 38],
  ["8 bytes may follow that moov", [ftyp, endlessMdat(30), moov, box("free")], 54, 38],
  ["9 may not", [ftyp, endlessMdat(30), moov, Buffer.alloc(9)], undefined, 67],
  [
    "its header may cross a search window",
    [ftyp, endlessMdat(30), box("moov", Buffer.alloc(1024 ** 2 - 5))],
    54,
    38,
  ],
  ["a file shorter than a header", [Buffer.alloc(7)], undefined, undefined],
])("%s", async (_rule, parts, moovAt, mdatSize) => {
  const scan = await scanTopLevelAtoms(new Blob(parts));
  expect([scan.moov?.offset, scan.mdat?.size]).toEqual([moovAt, mdatSize]);
});
