import { expect, test } from "vitest";
import { hex } from "../../../local/media/writeBoxes";
import { firstVideoPts, shiftTsTimestamps } from "./mpegTs";

const packet = (start: string) => new Uint8Array(Buffer.concat([hex(start)], 188));
const video = (pcr: string, pts: string, dts: string) =>
  packet(`47 41 00 30 07 10 ${pcr} 000001e0 0000 80 c0 0a ${pts} ${dts}`);
const audio = (pts: string) => packet(`47 41 01 10 000001c0 0000 80 80 05 ${pts}`);
const ONE_TICK = 1 / 90_000;

test("PCR, PTS and DTS wrap at 33 bits, and keep the bits around them", () => {
  const lastTick = video("ffffffff fe 23", "3f ffff ffff", "1f ffff fffd");
  expect(firstVideoPts(lastTick)).toBe(2 ** 33 - 1);
  expect(shiftTsTimestamps(lastTick, 3 * ONE_TICK)).toEqual(
    video("00000001 7e 23", "31 0001 0005", "11 0001 0003"),
  );
});

test("audio has its own shift, which may be negative beside a positive one", () => {
  expect(shiftTsTimestamps(audio("21 0001 0021"), 1, -4 * ONE_TICK)).toEqual(audio("21 0001 0019"));
  expect(shiftTsTimestamps(audio("21 0001 0021"), 0, -4 * ONE_TICK)).toEqual(audio("21 0001 0021"));
  expect(firstVideoPts(audio("21 0001 0021"))).toBeUndefined();
});

test("a PES header that crosses the packet's end is left alone", () => {
  const cut = packet(`47 41 00 30 ab 00 ${"ff".repeat(170)} 000001e0 0000 80 80 05 210001`);
  expect(shiftTsTimestamps(cut, 1)).toEqual(cut);
});
