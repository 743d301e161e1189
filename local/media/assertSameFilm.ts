import assert from "node:assert/strict";
import type { InspectedFilm } from "./inspectFilm";

const FRAME_TOLERANCE_SEC = 0.001;
const SYNC_TOLERANCE_SEC = 0.05;
const AAC_FRAME_SAMPLES = 1024;
/** Of 255. */
const COLOUR_TOLERANCE = 3;
const LEVEL_TOLERANCE_DB = 1;
/** Those with a number of their own in AAC. Chromium refuses segments with any other. */
const AAC_LAYOUTS = ["mono", "stereo", "3.0", "4.0", "5.0", "5.1", "7.1(wide)"];

/** The film, moved so that its first frame is at 0. */
export function fromFirstFrame(film: InspectedFilm): InspectedFilm {
  const moved = (timeSec: number) => timeSec - (film.frames[0]?.timeSec ?? 0);
  return {
    ...film,
    frames: film.frames.map((frame) => ({ ...frame, timeSec: moved(frame.timeSec) })),
    beeps: film.beeps.map(moved),
    audioPackets: film.audioPackets.map(moved),
  };
}

/**
 * What a channel shows between the original's first and last frame. There may be some audio before them, and after
 * them the channel can hold the last frame. A silent film can get silent audio.
 */
export function withinOriginal(film: InspectedFilm, original: InspectedFilm): InspectedFilm {
  const shown = fromFirstFrame(film);
  const { frames } = fromFirstFrame(original);
  const isSilenced = !original.audio && film.beeps.length === 0;
  const endSec = (frames.at(-1)?.timeSec ?? 0) + (frames[1]?.timeSec ?? 0) - FRAME_TOLERANCE_SEC;
  return {
    ...shown,
    audio: isSilenced ? undefined : shown.audio,
    frames: shown.frames.filter(({ timeSec }) => timeSec < endSec),
    audioPackets: shown.audioPackets.filter((timeSec) => timeSec > -SYNC_TOLERANCE_SEC && timeSec < endSec),
  };
}

/** The number of the frame that is shown at `timeSec`. */
export const numberAt = ({ frames }: InspectedFilm, timeSec: number) =>
  frames.findLast((frame) => frame.timeSec <= timeSec)?.number;

/**
 * Asserts that `cut` shows every frame of `original` once and at its time, with the audio in step and unbroken.
 * A copy must have the very same pixels; an encode at `encodedFps` must show the same frame number at each tick.
 * Where a copy and an encode join, if it `hasJoins`, up to a packet of audio may be missing.
 */
export function assertSameFilm(
  cut: InspectedFilm,
  original: InspectedFilm,
  encodedFps?: number,
  { hasJoins = false } = {},
): void {
  const source = fromFirstFrame(original);
  const frameSec = source.frames[1]?.timeSec ?? 0;
  const durationSec = (source.frames.at(-1)?.timeSec ?? 0) + frameSec;
  const expected = encodedFps
    ? Array.from({ length: Math.round(durationSec * encodedFps) }, (_, tick) => ({
        timeSec: tick / encodedFps,
        number: numberAt(source, (tick + 0.499) / encodedFps),
      }))
    : source.frames;

  const numbers = (frames: { number?: number }[]) => frames.map(({ number }) => number).join(" ");
  assert.equal(numbers(cut.frames), numbers(expected), "frame numbers");
  for (const [index, { timeSec, hash }] of cut.frames.entries()) {
    assertNear(timeSec, expected[index]?.timeSec, FRAME_TOLERANCE_SEC, `time of frame ${index}`);
    if (!encodedFps) assert.equal(hash, source.frames[index]?.hash, `pixels of frame ${index}`);
  }

  for (const [patch, colour] of cut.colours.entries()) {
    const expected = source.colours[patch] ?? [];
    const isNear = colour.every((level, i) => Math.abs(level - (expected[i] ?? 0)) <= COLOUR_TOLERANCE);
    assert.ok(isNear, `patch ${patch} is ${colour}, expected ${expected}`);
  }

  assert.equal(Boolean(cut.audio), Boolean(original.audio), "has audio");
  if (!cut.audio) return;
  const { channel_layout = "a layout without a number" } = cut.audio;
  assert.ok(AAC_LAYOUTS.includes(String(channel_layout)), `Chromium refuses AAC in ${channel_layout}`);
  assert.equal(cut.beeps.length, source.beeps.length, `beeps at ${cut.beeps}`);
  for (const [index, timeSec] of cut.beeps.entries()) {
    assertNear(timeSec, source.beeps[index], SYNC_TOLERANCE_SEC, `beep ${index}`);
  }
  assert.ok(
    Math.abs(cut.beepDb - source.beepDb) < LEVEL_TOLERANCE_DB,
    `beeps at ${cut.beepDb} dB, expected ${source.beepDb} dB`,
  );
  const packetSec = AAC_FRAME_SAMPLES / Number(cut.audio.sample_rate);
  for (const [index, timeSec] of cut.audioPackets.entries()) {
    const previous = cut.audioPackets[index - 1];
    if (previous === undefined) assertNear(timeSec, 0, SYNC_TOLERANCE_SEC, "start of the audio");
    else {
      const tolerance = 2 * FRAME_TOLERANCE_SEC + (hasJoins ? packetSec : 0);
      assertNear(timeSec, previous + packetSec, tolerance, `audio packet ${index}`);
    }
  }
  assertNear((cut.audioPackets.at(-1) ?? 0) + packetSec, durationSec, SYNC_TOLERANCE_SEC, "end of the audio");
}

function assertNear(actual: number, expected: number | undefined, tolerance: number, what: string): void {
  assert.ok(
    Math.abs(actual - (expected ?? Infinity)) <= tolerance,
    `${what}: ${actual} s, expected ${expected} s`,
  );
}
