import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type DecoderCallbacks, PacedFrameDecoder } from "./pacedFrameDecoder";

type Frame = { timestamp: number; closes: number; close(): void };

const FPS = 25;
const anchorAt = (frame: number, playing = false) => ({
  mediaTime: frame / FPS,
  wallMs: Date.now(),
  rate: 1,
  playing,
});
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** 100 frames with a key frame every 10, paused on the first. */
async function setUp(decodeMs = 0, readSample = async () => new Uint8Array(1)) {
  const ptsAscending = Array.from({ length: 100 }, (_, index) => index / FPS);
  const samples = ptsAscending.map((pts, offset) => ({
    offset,
    size: 1,
    dts: pts,
    pts,
    duration: 1 / FPS,
    key: offset % 10 === 0,
  }));
  const frames: Frame[] = [];
  const written: number[] = [];
  const landed: string[] = [];
  const decoding = new Set<ReturnType<typeof setTimeout>>();
  const restart = vi.fn(() => {
    for (const timer of decoding) clearTimeout(timer);
    decoding.clear();
  });
  const onUnreadable = vi.fn();
  let callbacks: DecoderCallbacks<Frame>;
  const engine = new PacedFrameDecoder<Frame>(
    {
      table: { samples, ptsAscending },
      targetFps: 30,
      createDecoder(given) {
        callbacks = given;
        const decode = ({ timestampUs }: { timestampUs: number }) => {
          const frame: Frame = { timestamp: timestampUs, closes: 0, close: () => void frame.closes++ };
          frames.push(frame);
          if (decodeMs === 0) return given.onOutput(frame);
          const timer = setTimeout(
            () => {
              decoding.delete(timer);
              given.onOutput(frame);
            },
            decodeMs * (decoding.size + 1),
          );
          decoding.add(timer);
        };
        return {
          get decodeQueueSize() {
            return decoding.size;
          },
          ...{ restart, decode, flush: async () => {}, close() {} },
        };
      },
      readSample,
      write: (_frame, _nowMs, pts) => written.push(Math.round(pts * FPS)) > 0,
      onLanded: (gen, pts) => landed.push(`${gen}: ${Math.round(pts * FPS)}`),
      onError() {},
      onUnreadable,
      now: () => Date.now(),
    },
    anchorAt(0),
  );
  engine.start();
  await pass(0);
  return {
    engine,
    frames,
    written,
    landed,
    restart,
    onUnreadable,
    fail: () => callbacks.onError(new Error("bad")),
  };
}

test("writes a paused frame at the target rate, and playing frames as they fall due", async () => {
  const { engine, written } = await setUp();
  await pass(100);
  expect(written.splice(0)).toEqual([0, 0, 0, 0]);
  engine.setAnchor(anchorAt(0, true));
  await pass(410);
  expect(written).toEqual([1, 2, 3, 4, 5, 6, 7, 8, 9, 10]);
});

test("a decoder that is slower than the film skips to key frames, and stays near the sound", async () => {
  const { engine, written } = await setUp(100);
  await pass(200);
  engine.setAnchor(anchorAt(0, true));
  await pass(3800);
  const heardFrame = 3.8 * FPS;
  expect(written.at(-1)).toBeGreaterThan(heardFrame - FPS);
});

test("goes on where the sound does after a sleep in which the clock went on", async () => {
  const { engine, written, restart } = await setUp(5);
  engine.setAnchor(anchorAt(0, true));
  await pass(200);
  vi.setSystemTime(Date.now() + 3_000);
  await pass(240);
  restart.mockClear();
  written.length = 0;
  engine.setAnchor(anchorAt(5, true));
  await pass(210);
  expect(restart).not.toHaveBeenCalled();
  expect([...new Set(written)]).toEqual([6, 7, 8, 9, 10]);
});

test("lands on the wanted frame, shows none on the way, and closes each frame once", async () => {
  const { engine, frames, written, landed, restart } = await setUp();
  engine.seek(1, anchorAt(3.5));
  expect(restart).toHaveBeenCalledOnce();
  engine.seek(2, anchorAt(57.5));
  await pass(0);
  expect(landed).toEqual(["0: 0", "1: 3", "2: 57"]);
  expect(written).toEqual([0, 3, 57]);
  engine.dispose();
  expect(frames.filter(({ closes }) => closes !== 1)).toEqual([]);
});

test("plays on after a seek away and straight back to the frame on show", async () => {
  const { engine, written } = await setUp();
  engine.seek(1, anchorAt(80));
  engine.seek(2, anchorAt(0, true));
  await pass(130);
  expect([...new Set(written)]).toEqual([0, 1, 2, 3]);
});

test("recovers from three decoder errors in a row, and from no more", async () => {
  const { restart, fail } = await setUp();
  restart.mockClear();
  for (let errors = 0; errors < 4; errors++) {
    fail();
    await pass(10);
  }
  expect(restart).toHaveBeenCalledTimes(3);
});

test("plays on when the file's drive is back soon, and gives the file up when it stays away", async () => {
  let isAway = false;
  const { engine, written, onUnreadable } = await setUp(0, async () => {
    if (isAway) throw new DOMException("", "NotFoundError");
    return new Uint8Array(1);
  });
  for (let absence = 0; absence < 2; absence++) {
    isAway = true;
    engine.seek(absence, anchorAt(50 + absence));
    await pass(20_000);
    isAway = false;
    await pass(10_000);
    expect(written.at(-1)).toBe(50 + absence);
  }
  expect(onUnreadable).not.toHaveBeenCalled();
  isAway = true;
  engine.seek(2, anchorAt(90));
  await pass(31_000);
  expect(onUnreadable).toHaveBeenCalled();
});

test("gives a file up soon that was changed: the browser never reads it again", async () => {
  let isChanged = false;
  const { engine, onUnreadable } = await setUp(0, async () => {
    if (isChanged) throw new DOMException("", "NotReadableError");
    return new Uint8Array(1);
  });
  isChanged = true;
  engine.seek(0, anchorAt(50));
  // A network drive can be away for as long.
  await pass(10_000);
  expect(onUnreadable).not.toHaveBeenCalled();
  await pass(6_000);
  expect(onUnreadable).toHaveBeenCalled();
});
