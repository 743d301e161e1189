import { expect, test } from "vitest";
import { PresentedFrameLog, type RtpResolver } from "./presentedFrameLog";

const FPS = 25;
const TICKS = 90_000 / FPS;
const FIRST_RTP = 2 ** 32 - 2 * TICKS;

/** Frame n of the file, whose RTP times begin again after the second. */
const rtpOf = (frame: number) => (FIRST_RTP + frame * TICKS) % 2 ** 32;
const resolver: RtpResolver = (rtp, tolerance) => {
  const frame = Math.round(((rtp - FIRST_RTP + 2 ** 32) % 2 ** 32) / TICKS);
  return Math.abs(rtpOf(frame) - rtp) <= tolerance ? { pts: frame / FPS, fps: FPS } : null;
};

function logOf(frames: number, mediaTimeOf: (frame: number) => number) {
  const log = new PresentedFrameLog();
  log.setRtpResolver(resolver);
  for (let frame = 0; frame < frames; frame++) {
    log.noteFrame(1000 + frame * 40, frame / FPS, FPS, rtpOf(frame), mediaTimeOf(frame));
  }
  return log;
}

test("finds the frame seen at a press, also when the screen was one frame ahead of the element", () => {
  const log = logOf(6, (frame) => 50 + frame / FPS);
  log.notePressFrame({ at: 1170, mediaTime: 50 + 4 / FPS });
  expect(log.frameAtPress(1170)).toEqual({ pts: 4 / FPS, fps: FPS });
  expect(log.frameAtPress(1171)).toBeNull();
  log.notePressFrame({ at: 1180, mediaTime: 50 + 4 / FPS, ahead: true });
  expect(log.frameAtPress(1180)?.pts).toBe(5 / FPS);
});

test("uses the decoder's clock, once enough samples agree, where media times don't advance", () => {
  const log = logOf(5, () => 0);
  expect(log.wantsFrameClock()).toBe(true);
  const note = (offset: number) => log.noteFrameClock(rtpOf(3), rtpOf(3) / 90_000 + offset);
  note(0.1);
  note(0.3);
  note(0.101);
  expect(log.canResolveMediaTime()).toBe(false);
  note(0.102);
  expect(log.frameAtMediaTime(rtpOf(4) / 90_000 + 0.102)?.pts).toBe(4 / FPS);
});

test("sorts late frames in, and drops those older than a full log", async () => {
  const log = new PresentedFrameLog(3);
  const waiting = log.waitPast(30, 10_000);
  for (const at of [10, 30, 20, 5, 40]) log.noteFrame(at, at / 100, null);
  await waiting;
  expect([5, 25, 35, 99].map((time) => log.at(time)?.presentedAt)).toEqual([undefined, 20, 30, 40]);
});
