import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { Route } from "playwright-core";
import { assertSameFilm } from "../local/media/assertSameFilm";
import { inspectFilm } from "../local/media/inspectFilm";
import { PRORES, type TestFilmOptions, writeTestFilm } from "../local/media/testFilm";
import { assert, until } from "./support/expect";
import { openCutter } from "./support/openCutter";
import { scenario } from "./support/scenario";

const UNSUPPORTED = {
  name: "SourceAnalysisError",
  message: "This file format isn't supported for buffering.\nExport it as MP4 or MOV.",
};
const INCOMPLETE = {
  name: "SourceAnalysisError",
  message: "This file is incomplete. Copy or export it again.",
};
const NO_VIDEO = { name: "SourceAnalysisError", message: "This file has no video track." };
const AV1 = {
  name: "UnsupportedCodecError",
  message: "AV1 isn't supported. Please convert your video to MP4 and try again.",
};

/** Overwrites 32-bit words in the body of the first box of a type. Takes a file whose moov comes first. */
function withWords(file: Buffer, type: string, words: Record<number, number>): Buffer {
  const copy = Buffer.from(file);
  for (const [at, word] of Object.entries(words))
    copy.writeUInt32BE(word, file.indexOf(type) + 4 + Number(at));
  return copy;
}

export default scenario("bad-files", async (harness) => {
  const folder = await harness.temporaryFolder();
  const path = (name: string) => join(folder, name);
  const film = async (name: string, options?: TestFilmOptions) =>
    readFile(await writeTestFilm(path(name), { seconds: 3, ...options }));
  const [good, moovLast, audioOnly, av1, vp8] = await Promise.all([
    film("good.mp4", { container: "-movflags faststart" }),
    film("moov-last.mp4"),
    film("audio.mp4", { video: "-vn" }),
    film("av1.mp4", { seconds: 0.2, video: "-c:v libaom-av1 -cpu-used 8" }),
    film("vp8.webm", { seconds: 1, video: "-c:v libvpx -deadline realtime", audio: "-c:a libopus" }),
    film("prores.mov", { video: PRORES }),
  ]);
  const original = await inspectFilm(path("good.mp4"));

  const context = await harness.person();
  const cutter = await openCutter(context, { processors: 3 });
  const { page } = cutter;
  const uncaught: Error[] = [];
  page.on("pageerror", (error) => uncaught.push(error));

  const noWorkerIsLeft = () => until("no worker is left", () => page.workers().length === 0);
  const analyzeAndCut = async (name: string) => {
    await cutter.pick(path(name));
    await cutter.call("analyze");
    await cutter.call("cut");
  };
  const goodFileIsCut = async () => {
    await analyzeAndCut("good.mp4");
    assertSameFilm(await cutter.inspectCut(), original);
    // The browser takes a moment to end a worker that is busy.
    await until("only the shared instance is left", () => page.workers().length === 1);
    await cutter.call("terminateFFmpeg");
    await noWorkerIsLeft();
  };

  const badFiles: [name: string, content: Uint8Array | string, error: object][] = [
    ["empty.mp4", "", UNSUPPORTED],
    ["text.mp4", "Dear all, here are the notes of Tuesday's review.\n".repeat(50), UNSUPPORTED],
    ["audio-only.mp4", audioOnly, NO_VIDEO],
    ["av1.mp4", av1, AV1],
    ["vp8.webm", vp8, UNSUPPORTED],
    ["no-moov.mp4", moovLast.subarray(0, moovLast.length / 2), INCOMPLETE],
    ["moov-cut-off.mp4", moovLast.subarray(0, -600), INCOMPLETE],
    ["media-cut-off.mp4", good.subarray(0, -2000), INCOMPLETE],
    ["offset-outside.mp4", withWords(good, "stco", { 20: 0xf000_0000 }), INCOMPLETE],
    ["huge-sample.mp4", withWords(good, "stsz", { 40: 0xffff_ffff }), INCOMPLETE],
    ["billions-of-samples.mp4", withWords(good, "stsz", { 4: 100, 8: 4_000_000_000 }), UNSUPPORTED],
  ];
  for (const [name, content, error] of badFiles) {
    harness.step(name);
    await writeFile(path(name), content);
    await cutter.pick(path(name));
    await assert.rejects(cutter.call("analyze"), error);
    // A list's questions never fail: they get what there is, or nothing.
    const [probed, poster] = await Promise.all([cutter.call("probe"), cutter.call("poster")]);
    if (["empty.mp4", "text.mp4", "no-moov.mp4"].includes(name)) {
      assert.deepEqual(probed, {
        mp4: { durationSec: 0, sourceMedia: null },
        matroska: null,
        keyframeGap: null,
      });
      assert.equal(poster, undefined);
    }
  }
  await goodFileIsCut();

  harness.step("a time table that claims billions of samples is read as far as there are samples");
  await writeFile(path("long-stts.mp4"), withWords(good, "stts", { 4: 4_000_000_000, 8: 4_000_000_000 }));
  await analyzeAndCut("long-stts.mp4");
  assertSameFilm(await cutter.inspectCut(), original);

  harness.step("damaged frames fail their chunk");
  const prores = await readFile(path("prores.mov"));
  await writeFile(
    path("damaged.mov"),
    prores.fill(0, prores.indexOf("mdat") + 4, prores.lastIndexOf("moov") - 4),
  );
  await assert.rejects(analyzeAndCut("damaged.mov"), /FFmpeg .* failed for chunk \d \(exit code \d+\)/);
  await goodFileIsCut();

  const withFault = async (
    file: string,
    respond: (route: Route) => Promise<void>,
    check: () => Promise<void>,
  ) => {
    await context.route(`**/ffmpeg/${file}`, respond);
    await check();
    await noWorkerIsLeft();
    await context.unroute(`**/ffmpeg/${file}`);
    await goodFileIsCut();
  };
  const script = (body: string) => (route: Route) => route.fulfill({ contentType: "text/javascript", body });

  harness.step("the core's files are refused, to the shared instance and to a pool");
  await withFault(
    "ffmpeg-core.wasm",
    (route) => route.fulfill({ status: 403 }),
    async () => {
      // A page keeps the core that it has loaded.
      await page.reload();
      await assert.rejects(analyzeAndCut("good.mp4"), /failed|Aborted/);
      await assert.rejects(analyzeAndCut("prores.mov"), /failed|Aborted/);
    },
  );

  harness.step("the core crashes in a command");
  const crashingCore = `import load from "./loadCore.js?real";
    export default async (options) => Object.assign(await load(options), {
      exec() { throw new WebAssembly.RuntimeError("memory access out of bounds"); },
    });`;
  await withFault("loadCore.js", script(crashingCore), () =>
    assert.rejects(analyzeAndCut("good.mp4"), { message: "RuntimeError: memory access out of bounds" }),
  );

  harness.step("a command hangs");
  await assert.rejects(cutter.call("runEndlessCommand", 300), { message: "ffmpeg exec timeout (300ms)" });
  await goodFileIsCut();

  harness.step("the worker never answers");
  await page.clock.install();
  await withFault("worker.js", script(""), async () => {
    const failing = assert.rejects(analyzeAndCut("good.mp4"), {
      message: "FFmpeg load timed out after 60000ms",
    });
    await until("the worker has started", () => page.workers().length === 1);
    await page.clock.runFor(60_000);
    await failing;
  });

  assert.deepEqual(uncaught, []);
});
