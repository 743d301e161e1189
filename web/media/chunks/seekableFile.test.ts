import { expect, test, vi } from "vitest";
import { runFfmpeg, words } from "../../../local/media/runFfmpeg";
import { H264, testFilmFile, VP9 } from "../../../local/media/testFilm";
import { readMovie } from "../container/parseMoov";
import { seekableFile } from "./seekableFile";

vi.stubGlobal("navigator", { userAgent: "Chrome" });

test("players are offered only the keyframes of an open-GOP film on which they can start", async () => {
  const idrAfter = "-force_key_frames 2 -forced-idr 1 -x264-params open-gop=1";
  const film = await testFilmFile("a.mp4", { seconds: 4, video: `${H264} ${idrAfter}` });
  const original = await readMovie(film);
  const copy = await readMovie(await seekableFile(film));
  expect(original?.videoTrack?.keyframeSamples).toHaveLength(4);
  expect(copy?.videoTrack).toEqual({ ...original?.videoTrack, keyframeSamples: [0, 50] });
});

test("a film that players can start on each keyframe of isn't copied", async () => {
  const film = await testFilmFile("a.mp4", { seconds: 2 });
  expect(await seekableFile(film)).toBe(film);
});

test("a recording without a duration gets one, and nothing in it moves", async () => {
  const options = { seconds: 2, video: VP9, audio: "-c:a libopus", container: "-live 1" };
  const recording = await testFilmFile("a.webm", options);
  const copy = await seekableFile(recording);
  const input = [new Uint8Array(await copy.arrayBuffer())];
  const args = words("-show_entries format=duration -of csv=p=0 -");
  expect(Number(await runFfmpeg(args, { program: "ffprobe", input }))).toBeCloseTo(2, 1);
  expect(copy.size).toBe(recording.size);
});
