import { childBoxes, findBox, listBoxes, readFieldAfterTimes, viewOf } from "../../media/container/boxes";
import { readTrackRun } from "../../media/container/trackRun";

/** Opus always decodes at this rate, whatever the original's was. */
const OPUS_SAMPLE_RATE = 48_000;
const AUDIO_SAMPLE_ENTRY_BYTES = 28;
const MIN_DOPS_BYTES = 11;

export interface OpusTrackConfig {
  trackId: number;
  /** Ticks a second of the track's times. */
  timescale: number;
  sampleRate: number;
  channelCount: number;
  preSkip: number;
  outputGain: number;
}

export interface OpusSample {
  ptsSeconds: number;
  durationSeconds: number;
  bytes: Uint8Array<ArrayBuffer>;
}

export function classifySegment(bytes: Uint8Array): "init" | "media" | "unknown" {
  const types = listBoxes(bytes).map(({ type }) => type);
  if (types.includes("moov")) return "init";
  return types.includes("moof") ? "media" : "unknown";
}

/** Returns the first complete Opus track of an init segment, or null. */
export function parseOpusTrackConfig(bytes: Uint8Array): OpusTrackConfig | null {
  const view = viewOf(bytes);
  const moov = listBoxes(bytes).find(({ type }) => type === "moov");
  const traks = moov ? childBoxes(bytes, moov).filter(({ type }) => type === "trak") : [];
  for (const trak of traks) {
    const stsd = findBox(bytes, trak, "mdia", "minf", "stbl", "stsd");
    const entry = stsd && listBoxes(bytes, stsd.body + 8, stsd.end).find(({ type }) => type === "Opus");
    const dops =
      entry &&
      listBoxes(bytes, entry.body + AUDIO_SAMPLE_ENTRY_BYTES, entry.end).find(({ type }) => type === "dOps");
    const trackId = readFieldAfterTimes(bytes, findBox(bytes, trak, "tkhd"));
    const timescale = readFieldAfterTimes(bytes, findBox(bytes, trak, "mdia", "mdhd"));
    if (!dops || dops.end - dops.body < MIN_DOPS_BYTES || !trackId || !timescale) continue;
    return {
      trackId,
      timescale,
      sampleRate: OPUS_SAMPLE_RATE,
      channelCount: view.getUint8(dops.body + 1),
      preSkip: view.getUint16(dops.body + 2),
      outputGain: view.getInt16(dops.body + 8),
    };
  }
  return null;
}

/** Returns copies of the track's samples. A damaged run ends at its first impossible sample. */
export function extractOpusSamples(bytes: Uint8Array, config: OpusTrackConfig): OpusSample[] {
  const samples: OpusSample[] = [];
  for (const moof of listBoxes(bytes).filter(({ type }) => type === "moof")) {
    for (const traf of childBoxes(bytes, moof).filter(({ type }) => type === "traf")) {
      const run = readTrackRun(bytes, traf);
      if (run?.trackId !== config.trackId) continue;
      let at = moof.start + run.dataOffset;
      let time = run.decodeTime;
      for (const { size, duration } of run.samples) {
        // Without bytes to run out of, a damaged count of billions would be followed to its end.
        if (!size || duration === undefined || at < 0 || at + size > bytes.length) break;
        samples.push({
          ptsSeconds: time / config.timescale,
          durationSeconds: duration / config.timescale,
          bytes: bytes.slice(at, at + size),
        });
        at += size;
        time += duration;
      }
    }
  }
  return samples;
}
