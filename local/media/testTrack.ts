import type { MovTrack, ParsedMovie } from "../../web/media/container/sampleTable";

/** `[count, value]` pairs as a table of sample runs. */
export const runs = (...pairs: [count: number, duration: number][]) =>
  pairs.map(([count, duration]) => ({ count, duration }));

/**
 * A parsed track for tests of rules that need no real file: by default 10 s of H.264 at 25 fps, whose samples
 * have 100 bytes each and lie back to back from offset 1000 on.
 */
export function testTrack(fields: Partial<MovTrack> = {}): MovTrack {
  const { stts = runs([250, 1000]) } = fields;
  const count = stts.reduce((sum, run) => sum + run.count, 0);
  return {
    handlerType: "vide",
    codecFourCC: "avc1",
    channelCount: 0,
    timescale: 25_000,
    stts,
    stsz: new Uint32Array(count).fill(100),
    stsc: [{ firstChunk: 1, samplesPerChunk: count, sampleDescIdx: 1 }],
    chunkOffsets: Float64Array.of(1000),
    sampleOffsets: Float64Array.from({ length: count }, (_, sample) => 1000 + sample * 100),
    keyframeSamples: [],
    ...fields,
  };
}

export const testMovie = (videoTrack: MovTrack, audioTrack: MovTrack | null = null): ParsedMovie => ({
  tracks: audioTrack ? [videoTrack, audioTrack] : [videoTrack],
  videoTrack,
  audioTrack,
});
