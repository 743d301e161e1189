import { existsSync } from "node:fs";
import { findProgram } from "../../findProgram";
import programs from "./chromiumPrograms.json" with { type: "json" };

/** Debian's start script takes a noticeable part of the start; the program itself needs none of it. */
const DEBIAN_PROGRAM = "/usr/lib/chromium/chromium";

/** Chromium without a browser around its pages, which takes less to start and to run. */
const HEADLESS_PROGRAM = "/usr/lib/chromium/chromium-headless-shell";

/** For pages that nobody sees and that capture nothing. */
export const findHeadlessChromium = () =>
  !process.env.CHROMIUM && existsSync(HEADLESS_PROGRAM) ? HEADLESS_PROGRAM : findChromium();

export function findChromium(): string {
  if (process.env.CHROMIUM) return process.env.CHROMIUM;
  if (existsSync(DEBIAN_PROGRAM)) return DEBIAN_PROGRAM;
  for (const name of programs) {
    const program = findProgram(name);
    if (program) return program;
  }
  throw new Error("No Chromium found: install the package chromium, or set CHROMIUM to its path.");
}
