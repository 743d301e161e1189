import { expect, test } from "vitest";
import { testFilmFile, VP9 } from "../../../local/media/testFilm";
import { probeMatroskaFile } from "./probeMatroskaFile";

test("describes HDR VP9 from its track header and first frame", async () => {
  const colour = "-color_primaries bt2020 -color_trc arib-std-b67 -colorspace bt2020nc -color_range tv";
  const video = `${VP9} -pix_fmt yuv420p10le ${colour}`;
  const file = await testFilmFile("a.webm", {
    seconds: 0.5,
    fps: "24000/1001",
    video,
    audio: "-c:a libvorbis",
  });
  expect(await probeMatroskaFile(file)).toEqual({
    sourceContainer: "webm",
    sourceVideoCodec: "vp9",
    sourceVideoProfile: "Profile 2",
    sourceWidth: 320,
    sourceHeight: 180,
    sourceFps: 23.976,
    sourceBitDepth: 10,
    sourceColorPrimaries: "bt2020",
    sourceColorTransfer: "arib-std-b67",
    sourceColorSpace: "bt2020nc",
    sourceColorRange: "tv",
    sourceHdr: true,
    sourceAudioCodec: "vorbis",
    sourceAudioChannels: 1,
    sourceAudioSampleRate: 48_000,
    hasAudioTrack: true,
  });
});

test.each([
  ["30000/1001", 2, 29.97],
  ["30", 2, 30],
  ["25", 0.44, undefined],
])("a live recording at %s fps of %s s is measured from its block times", async (fps, seconds, expected) => {
  const container = "-live 1 -cluster_time_limit 200";
  const film = await testFilmFile("a.webm", { seconds, fps, video: VP9, audio: false, container });
  // As a browser's recorder writes it: no default duration, and clusters of unknown size.
  const bytes = Buffer.from(await film.arrayBuffer());
  bytes[bytes.indexOf("23e383", 0, "hex") + 2] = 0;
  for (let at = bytes.indexOf("1f43b675", 0, "hex"); at >= 0; at = bytes.indexOf("1f43b675", at + 1, "hex")) {
    const length = Math.clz32(bytes[at + 4] ?? 0) - 23;
    bytes.fill(0xff, at + 4, at + 4 + length)[at + 4] = 0xff >> (length - 1);
  }
  const probe = await probeMatroskaFile(new Blob([bytes]));
  expect([probe?.sourceFps, probe?.hasAudioTrack]).toEqual([expected, false]);
});
