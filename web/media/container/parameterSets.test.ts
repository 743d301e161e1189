import { expect, test } from "vitest";
import { nal, u, ue } from "../../../local/media/writeNal";
import { parseH264SpsTiming, parseHevcSpsColour } from "./parameterSets";

// Encoders write no scaling lists or reference picture sets into an SPS, so these are built by hand.

/** An extended aspect ratio, no overscan, full range, BT.2020 with PQ. */
const VUI_COLOUR = `11${u(8, 255)}${u(32, 0x40003)}0110111${u(8, 9)}${u(8, 16)}${u(8, 10)}`;

function h264Sps(vui: string): Uint8Array {
  const [endsEarly, full] = [`1${ue(16)}`, `1${ue(0).repeat(64)}`];
  const highProfile = `${ue(1, 0, 0)}01${endsEarly}00000${full}0`;
  const picOrderCntType1 = `${ue(1)}0${ue(3, 4, 2, 5, 6)}`;
  const interlacedAndCropped = `${ue(4)}0${ue(119, 33)}0111${ue(0, 0, 0, 2)}`;
  return nal(
    u(8, 0x67),
    u(8, 100),
    u(16, 40),
    ue(0),
    highProfile,
    ue(0),
    picOrderCntType1,
    interlacedAndCropped,
    vui,
  );
}

function hevcSps(referenceSets: string): Uint8Array {
  const profileWithSubLayer = `${"10".repeat(48)}11${u(14, 0)}${"10".repeat(48)}`;
  const scalingLists = `111${ue(0).repeat(16)}${`0${ue(0)}`.repeat(18)}1${ue(0).repeat(65)}`;
  const longTermPictures = `1${ue(1)}${u(9, 77)}`;
  return nal(
    `${u(16, 0x4201)}${u(4, 0)}${u(3, 1)}1${profileWithSubLayer}`,
    `${ue(0, 1, 1920, 1088)}1${ue(0, 0, 0, 4, 2, 2, 4)}1${ue(1, 2, 3, 1, 2, 3)}${ue(0, 3, 0, 3, 1, 1)}`,
    `${scalingLists}110${referenceSets}${longTermPictures}11${VUI_COLOUR}`,
  );
}

test("H.264 timing is found behind scaling lists and emulation prevention", () => {
  const sps = h264Sps(`${VUI_COLOUR}1${ue(1, 1)}1${u(32, 1001)}${u(32, 60_000)}1`);
  expect(parseH264SpsTiming(sps)).toEqual({
    colour: { primaries: 9, transfer: 16, matrix: 10, fullRange: true },
    timingInfoPresent: true,
    numUnitsInTick: 1001,
    timeScale: 60_000,
    fixedFrameRate: true,
  });
  expect(parseH264SpsTiming(sps.subarray(0, -4))).toBeNull();
  expect(parseH264SpsTiming(h264Sps("0"))).toEqual({ timingInfoPresent: false });
});

test("HEVC colour is found behind scaling lists and predicted reference picture sets", () => {
  const explicit = `${ue(1, 1)}${ue(0)}1${ue(2)}1`;
  const predicted = (flags: string) => `10${ue(0)}${flags}`;
  const sets = `${ue(3)}${explicit}${predicted("10001")}${predicted("111")}`;
  expect(parseHevcSpsColour(hevcSps(sets))).toEqual({
    primaries: 9,
    transfer: 16,
    matrix: 10,
    fullRange: true,
  });
  expect(parseHevcSpsColour(hevcSps(ue(65)))).toBeNull();
});
