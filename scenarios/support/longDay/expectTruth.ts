import { FRAMED_VIEW, readFaces } from "../cubeFaces";
import { assert, pause, TimeoutError, until } from "../expect";
import { frameOnScreen, type Viewer } from "../restingFrame";
import { isCopyMarked } from "../shownFrames";
import type { Day } from "./openDay";
import { FPS, SOURCES, type SourceOfDay } from "./sources";
import { takeSeenFrames } from "./watchFrames";

/** A page notices after three seconds, and later on a busy machine. */
const MAX_STILL_MS = 8_000;

/** Fails unless both viewers' screens show what is presented, and the service knows of nothing else. */
export async function expectTruth(day: Day): Promise<void> {
  await expectStages(day);
  for (const { name, stillMs } of await expectProtection(day)) {
    if (stillMs >= MAX_STILL_MS) {
      throw new TimeoutError(
        `${name} took a picture for live that stood still for ${Math.round(stillMs)} ms`,
      );
    }
  }
}

/** Fails if a viewer has seen since the last call what they must not, on however busy a machine. */
export async function expectProtection({ viewers }: Day) {
  const seen = [];
  for (const [name, viewer] of Object.entries(viewers)) {
    const { bare, stillMs } = await takeSeenFrames(viewer);
    assert.deepEqual(bare, [], `${name} was shown a protected frame in the clear, or one without its mark`);
    seen.push({ name, stillMs });
  }
  return seen;
}

async function expectStages({ control, harness, chromium, viewers, live }: Day): Promise<void> {
  const everybody = (what: string, isTrue: (viewer: Viewer) => Promise<boolean>) =>
    Promise.all(
      Object.entries(viewers).map(([name, viewer]) =>
        until(`${name} ${what}`, () => isTrue(viewer), { everyMs: 300 }),
      ),
    );
  if (!live) {
    await harness.untilSeatIsFree();
    await everybody("reads that nobody presents", (viewer) => reads(viewer, "No active presentations"));
    return;
  }

  const { kind, numbers } = SOURCES[live];
  const liveRoom = async () => {
    const seats = await control.listSeats();
    return seats.length === 1 && seats[0]?.isLive ? seats[0].roomId : undefined;
  };
  await until("one presentation is live", liveRoom);
  if (kind === "scene") {
    await everybody(
      "sees the cube, or that it can't be shown",
      async (viewer) =>
        readFaces(await viewer.screenshot()).faces === FRAMED_VIEW ||
        (viewer === viewers.firefox && (await reads(viewer, "This device can't show 3D scenes"))),
    );
    return;
  }

  // A live switch gives the presentation another room, and a film that plays comes to its end.
  const isShown = async (viewer: Viewer) => {
    const [one, other] = [await frameOnScreen(viewer), await pause(300).then(() => frameOnScreen(viewer))];
    const isOfSource = [one, other].every((frame) => hasNumber(numbers, frame));
    if (kind === "capture") return isOfSource && one !== other;
    const roomId = await liveRoom();
    const record = roomId && (await control.listPlaybackRecords(roomId)).at(-1);
    if (!record) return false;
    if (record.state === "playing") return isOfSource && one !== other;
    const frame = Math.min(Math.floor(record.anchorPos * FPS + 0.01), numbers.count - 1);
    return one === numbers.first + frame && other === one;
  };
  await everybody(`sees the ${live}`, async (viewer) =>
    live === "marked file" && viewer === viewers.firefox
      ? reads(viewer, "a watermark that your browser does not support")
      : isShown(viewer),
  );
  if (live === "marked window") {
    const names = { own: "Noel", other: "Tess" };
    await until("the viewer's name stands in the picture", () => isCopyMarked(chromium, names));
  }
}

const reads = (viewer: Viewer, text: string) =>
  // biome-ignore lint/performance/useDomNodeTextContent: hidden text must not count
  viewer.evaluate((text) => document.body.innerText.includes(text), text);

const hasNumber = ({ first, count }: SourceOfDay["numbers"], frame: number) =>
  frame >= first && frame < first + count;
