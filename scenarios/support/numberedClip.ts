import { join } from "node:path";
import { writeTestFilm } from "../../local/media/testFilm";
import type { Harness } from "./harness";

/** A silent film to play in a window of the display, with frames numbered from 1 on. */
export async function makeNumberedClip(harness: Harness, seconds: number): Promise<string> {
  const options = {
    seconds,
    fps: 30,
    size: { width: 640, height: 360 },
    firstNumber: 1,
    audio: false,
  } as const;
  return writeTestFilm(join(await harness.temporaryFolder(), "numbered.mp4"), options);
}
