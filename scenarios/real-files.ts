import { join } from "node:path";
import type { Page } from "playwright-core";
import { assertSameFilm, fromFirstFrame, numberAt, withinOriginal } from "../local/media/assertSameFilm";
import type { InspectedFilm } from "../local/media/inspectFilm";
import { REAL_FILMS, writeRealFilm } from "../local/media/realFilms";
import { BT709, PATCH_COUNT, PATCH_ROW, painted, writeTestFilm } from "../local/media/testFilm";
import type { Place } from "./pages/cut-file/playSegments";
import { assert, pause } from "./support/expect";
import type { Harness } from "./support/harness";
import { type CutterPage, openCutter } from "./support/openCutter";
import { scenario } from "./support/scenario";

/** Of 255, in the browser's picture. */
const COLOUR_TOLERANCE = 3;
const SEEK_SEC = 1.5;
/** The middle of each painted patch. */
const PLACES = Array.from(
  { length: PATCH_COUNT },
  (_, index): Place => [(index + 0.5) / PATCH_COUNT, PATCH_ROW.top + PATCH_ROW.height / 2],
);

/** A film of each kind goes to storage and into a channel, and a browser plays what arrives. */
export default scenario("real-files", play, { limitMs: 900_000 });

async function play(harness: Harness): Promise<void> {
  const folder = await harness.temporaryFolder();
  const context = await harness.person();
  const [storage, channel] = await Promise.all([
    openCutter(context, { processors: 3 }),
    openCutter(context, { processors: 3 }),
  ]);
  await Promise.all([storage, channel].map((cutter) => cutter.call("keepCore")));
  const knownLooks = new Map<string, number[][][]>();

  for (const name of Object.keys(REAL_FILMS)) {
    harness.step(name);
    const { path, original } = await writeRealFilm(folder, name);
    const colours = String(original.colours);
    const looks =
      knownLooks.get(colours) ?? (await readLooks(storage, join(folder, `colours of ${name}`), original));
    knownLooks.set(colours, looks);
    const cut = async (cutter: CutterPage, ...steps: ("analyze" | "cut" | "cutForChannel")[]) => {
      await cutter.pick(path);
      for (const step of steps) await cutter.call(step);
      return cutter.inspectCut({ upright: true });
    };
    await Promise.all([
      cut(storage, "analyze", "cut").then(async (stored) => {
        assertSameFilm(stored, original, frameRateOf(stored));
        await assertPlays(storage, original, looks);
      }),
      cut(channel, "cutForChannel").then(async (served) => {
        const shown = withinOriginal(served, original);
        assertSameFilm(shown, original, frameRateOf(served), { hasJoins: true });
        await assertPlays(channel, original, looks);
      }),
    ]);
  }

  harness.step("the computer sleeps again and again while a film is encoded");
  const { path, original } = await writeRealFilm(folder, "4:2:2 with open GOPs");
  const sleeper = await openCutter(context, { processors: 3 });
  // Else the naps would come while it is compiled, and use up the time limit for that.
  await sleeper.call("keepCore");
  await sleeper.page.clock.install();
  await sleeper.pick(path);
  await Promise.all([sleeper.call("cutForChannel"), takeNaps(sleeper.page)]);
  const served = await sleeper.inspectCut({ upright: true });
  assertSameFilm(withinOriginal(served, original), original, frameRateOf(served), { hasJoins: true });
}

async function takeNaps(page: Page): Promise<void> {
  for (let nap = 0; nap < 5; nap++) {
    await pause(500);
    // Timers that are overdue fire once, as after a sleep.
    await page.clock.fastForward(10 * 60_000);
  }
}

/**
 * How this browser shows the film's colours from a video that loses nothing: its own conversion to RGB is some levels
 * off, by another amount for each matrix.
 */
async function readLooks(
  cutter: CutterPage,
  path: string,
  { colours }: InspectedFilm,
): Promise<number[][][]> {
  const patches = colours.map((colour) => Buffer.from(colour).toString("hex"));
  const videos = [
    `${painted("bt709", "tv", "yuv420p", patches)} ${BT709}`,
    `${painted("bt601", "pc", "yuvj420p", patches)} ${BT709.replaceAll(" bt709", " smpte170m")}`,
  ];
  const looks: number[][][] = [];
  for (const [index, video] of videos.entries()) {
    const plain = { seconds: 0.2, video: `${video} -c:v libx264 -qp 1`, audio: false } as const;
    await cutter.pick(await writeTestFilm(`${path} ${index}.mp4`, plain));
    looks.push(await cutter.call("readColours", PLACES));
  }
  return looks;
}

function frameRateOf({ video }: InspectedFilm): number {
  const [frames = 0, seconds = 1] = String(video.avg_frame_rate).split("/").map(Number);
  return frames / seconds;
}

/** The browser shows the right frame, upright, in the right colours. */
async function assertPlays(cutter: CutterPage, original: InspectedFilm, looks: number[][][]): Promise<void> {
  const source = fromFirstFrame(original);
  const number = numberAt(source, SEEK_SEC);
  const first = { timeSec: 0.01, number: source.frames[0]?.number };
  const played = await cutter.call("play", {
    // The colours are those of the last: the first frame, as in the original.
    seeks: [{ timeSec: SEEK_SEC, number }, first],
    rotation: 0,
    places: PLACES,
  });
  assert.deepEqual([played.numbers, played.isPortrait], [[number, first.number], false]);
  for (const [patch, colour] of played.colours.entries()) {
    const expected = looks.flatMap((look) => (look[patch] ? [look[patch]] : []));
    const isNear = expected.some((one) =>
      colour.every((level, i) => Math.abs(level - (one[i] ?? 0)) <= COLOUR_TOLERANCE),
    );
    assert.ok(isNear, `patch ${patch} shows as ${colour}, expected ${expected.join(" or ")}`);
  }
}
