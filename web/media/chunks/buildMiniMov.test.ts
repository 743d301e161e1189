import { expect, test } from "vitest";
import { testTrack } from "../../../local/media/testTrack";
import { box, uint32s } from "../../../local/media/writeBoxes";
import { readMovie } from "../container/parseMoov";
import type { MovTrack } from "../container/sampleTable";
import { buildMiniMov } from "./buildMiniMov";
import { readSampleBytes } from "./readSamples";

const trak = (handler: string, ...tables: Buffer[]) =>
  box(
    "trak",
    box("mdia", box("hdlr", uint32s(0, 0), Buffer.from(handler)), box("minf", box("stbl", ...tables))),
  );

function samples(track: MovTrack, sampleStart: number, sampleEnd: number) {
  const length = track.stsz.subarray(sampleStart, sampleEnd).reduce((sum, size) => sum + size);
  const data = Uint8Array.from({ length }, (_, i) => (i * sampleEnd) % 251);
  return {
    track,
    sampleStart,
    sampleEnd,
    data,
    parts: [data.subarray(0, 7), data.subarray(7, 90), data.subarray(90)],
  };
}

test("holds exactly the chunk's samples, interleaved, each with its own sample description", async () => {
  const stsc = [
    { firstChunk: 1, samplesPerChunk: 104, sampleDescIdx: 1 },
    { firstChunk: 2, samplesPerChunk: 146, sampleDescIdx: 2 },
  ];
  const video = samples(
    testTrack({ stsc, chunkOffsets: Float64Array.of(0, 0), keyframeSamples: [0, 100, 104, 150] }),
    100,
    150,
  );
  const audioSizes = Uint32Array.from({ length: 250 }, (_, sample) => 5 + (sample % 3));
  const audio = samples(testTrack({ handlerType: "soun", stsz: audioSizes }), 10, 34);
  const moovBytes = box(
    "moov",
    trak("tmcd"),
    trak("soun"),
    trak("vide", box("stps"), box("sbgp"), box("stsd")),
  );

  const miniMov = buildMiniMov({ ftypBytes: box("ftyp"), moovBytes }, video, audio);

  const file = new Blob([miniMov]);
  const [audioTrack, videoTrack, ...others] = (await readMovie(file))?.tracks ?? [];
  if (!audioTrack || !videoTrack) return expect.unreachable();
  expect(others).toEqual([]);
  expect(await readSampleBytes(file, videoTrack, 0, 50)).toEqual(video.data);
  expect(await readSampleBytes(file, audioTrack, 0, 24)).toEqual(audio.data);
  expect(videoTrack.keyframeSamples).toEqual([0, 4]);
  expect(videoTrack.stsc.map(Object.values)).toEqual([
    [1, 3, 1],
    [2, 1, 1],
    [3, 2, 2],
  ]);
  expect(
    Buffer.from(miniMov)
      .toString("latin1")
      .match(/stps|sbgp|stsd/g),
  ).toEqual(["stsd"]);
});
