import { expect, test } from "vitest";
import { EncodedFramePtsStamper } from "./encodedFramePtsStamper";

test("without a vote, a frame gets the last draw before its capture", () => {
  const stamper = new EncodedFramePtsStamper();
  expect(stamper.stamp(0, 1_000)).toBeNull();
  stamper.noteDraw(1_080, 0.08);
  stamper.noteDraw(1_040, 0.04);
  // Encoded 90 ms late: the later draw must not win.
  expect(stamper.stamp(40 * 90, 1_130)).toBe(0.04);
});

test("the vote matches each frame with its own write, also behind a slow encoder and across the RTP wrap", () => {
  const stamper = new EncodedFramePtsStamper();
  const jitterMs = (frame: number) => Math.floor(Math.abs(Math.sin(frame) * 10_000)) % 6;
  // Every tenth frame is late, and the next one right behind it.
  const latenessMs = (frame: number) => (frame % 10 === 7 ? 38 : 0);
  const writtenMs = (frame: number): number =>
    latenessMs(frame - 1)
      ? writtenMs(frame - 1) + 2
      : 5_000 + frame * 40 + jitterMs(frame) + latenessMs(frame);
  const rtp = (frame: number) =>
    (2 ** 32 - 7_400 * 90 + (writtenMs(frame) + (frame % 3 === 0 ? 1 : 0)) * 90) % 2 ** 32;
  const errors: number[] = [];
  for (let frame = 0; frame < 90; frame++) {
    stamper.noteWrite(writtenMs(frame), frame);
    const encoded = frame - 2;
    if (encoded >= 0) errors.push((stamper.stamp(rtp(encoded), writtenMs(frame) + 1) ?? 0) - encoded);
  }
  expect(errors[10]).not.toBe(0);
  expect(new Set(errors.slice(44))).toEqual(new Set([0]));
});
