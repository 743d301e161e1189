/*
 * Writes a live track as fragmented MP4. An init segment describes the track but holds no samples;
 * a player needs it before any part. PartCutter then gathers samples in order of time and, once a
 * later sample ends a part, passes it on as a moof with its mdat. Each track has its own init
 * segment and its own cutter, which must use the same clock rate, and is always track 1 of its
 * file.
 */
import { box, uint16s, uint32s } from "../media/writeBoxes";

export const VIDEO_CLOCK_RATE = 90_000;
export const AUDIO_CLOCK_RATE = 48_000;
/** A part is closed by the first sample after this time, and so gets about 0.2 s long. */
const PART_SECONDS = 0.18;

/**
 * The last number has 30 fractional bits and the others 16, so each of the three is a 1.
 */
const UNITY_MATRIX = uint32s(0x10000, 0, 0, 0, 0x10000, 0, 0, 0, 0x40000000);
/**
 * Sample flags: a key sample depends on no other, while a dependent one does and is also marked as
 * no sync sample.
 */
const KEY_SAMPLE = 0x2000000;
const DEPENDENT_SAMPLE = 0x1010000;
const zeros = (length: number) => Buffer.alloc(length);

export interface Sample {
  /** In ticks of the track's clock. */
  time: number;
  isKey: boolean;
  data: Buffer;
}

/** One fragment of an MP4: what a low-latency player loads at a time. */
export interface Part {
  bytes: Buffer;
  /**
   * Both times are in seconds on the track's clock. A part lasts until the first sample of the
   * next one, so parts follow each other without gaps.
   */
  startSeconds: number;
  seconds: number;
  /** Decoding can begin here. */
  isKey: boolean;
}

function initSegment(
  clockRate: number,
  handler: string,
  mediaHeader: Buffer,
  sampleEntry: Buffer,
  [width, height] = [0, 0],
): Buffer {
  // The tables are empty because the samples come in fragments, but the boxes themselves are
  // mandatory.
  const table = box(
    "stbl",
    box("stsd", uint32s(0, 1), sampleEntry),
    box("stts", zeros(8)),
    box("stsc", zeros(8)),
    box("stsz", zeros(12)),
    box("stco", zeros(8)),
  );
  // The flag 1 says that the media are in the same file, so no URL follows.
  const dataHere = box("dinf", box("dref", uint32s(0, 1), box("url ", uint32s(1))));
  // The mvex announces the fragments. Durations are 0, since the length isn't known up front, and
  // the size in tkhd is in 16.16 fixed point, hence a zero after each number.
  return Buffer.concat([
    box("ftyp", Buffer.from("iso5"), uint32s(0), Buffer.from("iso5iso6mp41")),
    box(
      "moov",
      box(
        "mvhd",
        uint32s(0, 0, 0, 1000, 0, 0x10000),
        uint16s(0x100),
        zeros(10),
        UNITY_MATRIX,
        zeros(24),
        uint32s(2),
      ),
      box(
        "trak",
        box("tkhd", uint32s(3, 0, 0, 1, 0, 0), zeros(16), UNITY_MATRIX, uint16s(width, 0, height, 0)),
        box(
          "mdia",
          box("mdhd", uint32s(0, 0, 0, clockRate, 0), uint16s(0x55c4, 0)),
          box("hdlr", uint32s(0, 0), Buffer.from(handler), zeros(13)),
          box("minf", mediaHeader, dataHere, table),
        ),
      ),
      box("mvex", box("trex", uint32s(0, 1, 1, 0, 0, 0))),
    ),
  ]);
}

/** Players take the frame size from the sequence parameters, whatever is written here. */
const NOMINAL_SIZE: [number, number] = [1920, 1080];

export function h264InitSegment({ sequence, picture }: { sequence: Buffer; picture: Buffer }): Buffer {
  // Both parameter sets come with their NAL header but without a length. Bytes 1 to 3 of the
  // sequence parameters are the profile, its constraints and the level. 0xff declares lengths of
  // four bytes before the NAL units in each sample, and 0xe1 a single sequence parameter set.
  const configuration = box(
    "avcC",
    Buffer.from([1, ...sequence.subarray(1, 4), 0xff, 0xe1]),
    uint16s(sequence.length),
    sequence,
    Buffer.from([1]),
    uint16s(picture.length),
    picture,
  );
  const sampleEntry = box(
    "avc1",
    zeros(6),
    uint16s(1),
    zeros(16),
    uint16s(...NOMINAL_SIZE),
    uint32s(0x480000, 0x480000, 0),
    uint16s(1),
    zeros(32),
    uint16s(24, 0xffff),
    configuration,
  );
  const header = box("vmhd", uint32s(1), zeros(8));
  return initSegment(VIDEO_CLOCK_RATE, "vide", header, sampleEntry, NOMINAL_SIZE);
}

export function opusInitSegment(): Buffer {
  const configuration = box("dOps", Buffer.from([0, 2]), uint16s(0), uint32s(AUDIO_CLOCK_RATE), zeros(3));
  // The sample rate is 16.16 fixed point as well, so its whole part must fit in 16 bits, as 48000
  // does.
  const sampleEntry = box(
    "Opus",
    zeros(6),
    uint16s(1),
    zeros(8),
    uint16s(2, 16, 0, 0, AUDIO_CLOCK_RATE, 0),
    configuration,
  );
  return initSegment(AUDIO_CLOCK_RATE, "soun", box("smhd", zeros(8)), sampleEntry);
}

/** Cuts one track's samples into parts. */
export class PartCutter {
  /**
   * The samples of the open part, in order of time. Once a sample has been accepted, this is never
   * empty between calls.
   */
  private held: Sample[] = [];
  private count = 0;

  constructor(
    private readonly clockRate: number,
    private readonly onPart: (part: Part) => void,
  ) {}

  /** A sample's duration is known when the next one comes, so the latest is always held back. */
  add(sample: Sample, startsPart = false): void {
    const [first] = this.held;
    const latest = this.held.at(-1);
    // A sample from before the latest is dropped, as its predecessor would get a negative
    // duration. One with an equal time is kept.
    if (sample.time < (latest?.time ?? 0)) return;
    // At 90 kHz a part is due after 16200 ticks. With frames 3000 ticks apart, the one at 18000
    // closes a part of six frames, or 0.2 s, and begins the next.
    const isDue = first && sample.time - first.time >= PART_SECONDS * this.clockRate;
    if (first && (startsPart || isDue)) this.close(first, sample.time);
    this.held.push(sample);
  }

  private close(first: Sample, end: number) {
    const samples = this.held.splice(0);
    this.count += 1;
    // Each sample lasts until the next, and the last one until the sample that closed the part.
    const durations = samples.map(({ time }, index) => (samples[index + 1]?.time ?? end) - time);
    this.onPart({
      bytes: writeFragment(this.count, samples, durations),
      startSeconds: first.time / this.clockRate,
      seconds: (end - first.time) / this.clockRate,
      isKey: first.isKey,
    });
  }
}

function writeFragment(number: number, samples: Sample[], durations: number[]): Buffer {
  const time = samples[0]?.time ?? 0;
  const runEntries = samples.map(({ data, isKey }, index) =>
    uint32s(durations[index] ?? 0, data.length, isKey ? KEY_SAMPLE : DEPENDENT_SAMPLE),
  );
  // Called twice: first with 0 to measure the box, then with the real offset, which takes up the
  // same four bytes. The offset counts from the start of the moof, and the 8 added to it skip the
  // header of the mdat. The decode time has 64 bits, as 32 would overflow after about 13 hours at
  // 90 kHz. 0x701 announces the offset, then a duration, size and flags for each sample, in the
  // order of runEntries.
  const moof = (dataOffset: number) =>
    box(
      "moof",
      box("mfhd", uint32s(0, number)),
      box(
        "traf",
        box("tfhd", uint32s(0x20000, 1)),
        box("tfdt", uint32s(0x1000000, Math.floor(time / 2 ** 32), time % 2 ** 32)),
        box("trun", uint32s(0x701, samples.length, dataOffset), ...runEntries),
      ),
    );
  const dataOffset = moof(0).length + 8;
  return Buffer.concat([moof(dataOffset), box("mdat", ...samples.map(({ data }) => data))]);
}
