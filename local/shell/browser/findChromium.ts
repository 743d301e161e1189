import { existsSync } from "node:fs";
import { delimiter, join } from "node:path";

/** Debian's start script takes a noticeable part of the start; the program itself needs none of it. */
const DEBIAN_PROGRAM = "/usr/lib/chromium/chromium";

export function findChromium(): string {
  if (process.env.CHROMIUM) return process.env.CHROMIUM;
  if (existsSync(DEBIAN_PROGRAM)) return DEBIAN_PROGRAM;
  for (const folder of (process.env.PATH ?? "").split(delimiter)) {
    for (const name of ["chromium", "chromium-browser", "google-chrome"]) {
      const path = join(folder, name);
      if (existsSync(path)) return path;
    }
  }
  throw new Error("No Chromium found: install the package chromium, or set CHROMIUM to its path.");
}
