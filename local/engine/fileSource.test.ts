import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterAll, expect, test, vi } from "vitest";
import { FileSource } from "./fileSource";
import { PlaybackClock } from "./playbackClock";
import { probeFile } from "./probeFile";
import { numberOfFrame } from "./testPicture";
import { writeNumberedClip } from "./writeNumberedClip";

vi.setConfig({ testTimeout: 30_000 });

const dir = mkdtempSync(path.join(tmpdir(), "film-"));
afterAll(() => rmSync(dir, { recursive: true }));

test.each([
  ["starts at 1.4 s and is sought by transport packets", "film.ts", "25", ["-bf", "2", "-g", "50"]],
  ["says its length only in rounded time", "film.mkv", "30000/1001", ["-g", "300"]],
  ["has frames that depend on later ones", "film.mp4", "24", ["-preset", "fast", "-bf", "3", "-g", "40"]],
])("a clip that %s shows exactly the frame that is sought", async (_trait, name, fps, codecArgs) => {
  const clip = path.join(dir, name);
  writeNumberedClip(clip, 100, fps, codecArgs);
  const file = probeFile(clip);
  if (!file) throw new Error("no picture found");
  const clock = new PlaybackClock(file.timeline);
  const source = new FileSource(file, clock);
  const { startTime, frameDuration } = file.timeline;
  const shows = (number: number) =>
    vi.waitFor(
      () => {
        const picture = source.picture({ width: 640, height: 360 });
        expect([picture && numberOfFrame(picture), clock.frame()]).toEqual([number, number]);
      },
      { timeout: 8_000, interval: 10 },
    );

  await shows(0);
  clock.seekTo(startTime + 47 * frameDuration);
  await shows(47);
  clock.step(-1);
  await shows(46);
  clock.seekTo(1_000);
  await shows(99);
  source.rest();
});
