import { expect, test } from "vitest";
import { EncodedFramePtsStamper } from "./encodedFramePtsStamper";

const HOUR_MS = 3_600_000;

/** The computer may have slept between the starts of the page and of its worker. */
test.each([0, HOUR_MS, -HOUR_MS])(
  "without a vote, a frame gets the last draw before its capture",
  (leadMs) => {
    const stamper = new EncodedFramePtsStamper();
    expect(stamper.stamp(0, leadMs + 1_000)).toBeNull();
    stamper.noteDraw(1_000, 0, leadMs + 1_150);
    stamper.noteDraw(1_080, 0.08, leadMs + 1_080);
    stamper.noteDraw(1_040, 0.04, leadMs + 1_081);
    // Encoded 90 ms late: the later draw must not win.
    expect(stamper.stamp(40 * 90, leadMs + 1_130)).toBe(0.04);
  },
);

test.each([0, HOUR_MS, -HOUR_MS])(
  "the vote matches each frame with its own write, also behind a slow encoder and across the RTP wrap",
  (leadMs) => {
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
      stamper.noteWrite(writtenMs(frame), frame, leadMs + writtenMs(frame));
      const encoded = frame - 2;
      if (encoded >= 0)
        errors.push((stamper.stamp(rtp(encoded), leadMs + writtenMs(frame) + 1) ?? 0) - encoded);
    }
    expect(errors[10]).not.toBe(0);
    expect(new Set(errors.slice(44))).toEqual(new Set([0]));
  },
);
