/*
 * Compares two ways to read a film of 1 GiB in ranges of 64 MiB: directly in Node, and from a page
 * through `desktopAPI.files.readRange`. The film is written and picked in the page before any
 * timing starts, then the two ways take turns three times and the fastest of each counts. The peak
 * memory of the desktop process is read before and after, for information only.
 */
import { randomFillSync } from "node:crypto";
import { open, readFile } from "node:fs/promises";
import { join } from "node:path";
import type { DesktopApi } from "../../src/shared/desktopApi";
import type { Bench } from "../support/bench";
import { Harness } from "../support/harness";
import { pickFile } from "../support/pickedFile";

const MIB = 1024 ** 2;
const RANGE = 64 * MIB;
const RANGES = 16;

async function makeFilm(path: string): Promise<void> {
  const file = await open(path, "w");
  const block = randomFillSync(Buffer.alloc(RANGE));
  // Without a position, each write continues where the last one ended, so the one random block
  // repeats through the whole film.
  for (let range = 0; range < RANGES; range += 1) await file.write(block);
  await file.close();
}

/** The plain way: the same ranges, each into memory of its own. */
async function readPlainly(path: string): Promise<number> {
  const startedAt = performance.now();
  for (let range = 0; range < RANGES; range += 1) {
    const file = await open(path, "r");
    await file.read(new Uint8Array(RANGE), 0, RANGE, range * RANGE);
    await file.close();
  }
  return performance.now() - startedAt;
}

/**
 * Reads the highest resident memory the process has had so far, which never falls by itself, so a
 * later value includes the resting one. It needs Linux's `/proc`, where the figure is in kB:
 * 204800 becomes 200 MiB. A status without that line gives NaN.
 */
async function peakMemoryMib(processId: number | undefined): Promise<number> {
  const status = await readFile(`/proc/${processId}/status`, "utf8");
  return Number(/VmHWM:\s+(\d+)/.exec(status)?.[1]) / 1024;
}

const bench: Bench = {
  async measure() {
    const harness = new Harness("picked-file");
    try {
      await harness.open();
      const film = join(await harness.temporaryFolder(), "film.mov");
      await makeFilm(film);
      const desktop = await harness.desktop();
      const page = await desktop.page();
      await page.goto(`${harness.origin}/login`);
      await pickFile(page, film);
      const restingMib = await peakMemoryMib(desktop.process.pid);

      const readInPage = (): Promise<number> =>
        page.evaluate(
          async ([path, ranges, length]) => {
            // This function runs in the page and can't see the constants of this module, so they
            // come in as arguments.
            const { files } = (window as unknown as { desktopAPI: DesktopApi }).desktopAPI;
            const startedAt = performance.now();
            for (let range = 0; range < ranges; range += 1) {
              // The end is exclusive: range 1 asks for bytes 67108864 up to, but not including,
              // 134217728. The length check keeps a short read from passing as a fast one.
              const bytes = await files.readRange(path, range * length, (range + 1) * length);
              if (bytes.length !== length) throw new Error(`got ${bytes.length} bytes`);
            }
            return performance.now() - startedAt;
          },
          [film, RANGES, RANGE] as const,
        );

      const plain: number[] = [];
      const bridged: number[] = [];
      for (let run = 0; run < 3; run += 1) {
        plain.push(await readPlainly(film));
        bridged.push(await readInPage());
      }
      // The shortest duration gives the speed: 1024 MiB in 512 ms are 2000 MiB/s.
      const speed = (durations: number[]): number => (RANGE * RANGES) / MIB / (Math.min(...durations) / 1000);
      const from = `${Math.round(speed(bridged))} of ${Math.round(speed(plain))} MiB/s, best of 3`;
      return [
        {
          what: "read speed of a picked file in ranges of 64 MiB against plain reads",
          value: (speed(bridged) / speed(plain)) * 100,
          unit: "%",
          atLeast: 15,
          from,
        },
        {
          what: "peak memory of the desktop process meanwhile",
          value: Math.round(await peakMemoryMib(desktop.process.pid)),
          unit: "MiB",
          from: `${Math.round(restingMib)} MiB before`,
        },
      ];
    } finally {
      await harness.close();
    }
  },
};

export default bench;
