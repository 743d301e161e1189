/*
 * Measures how long the telemetry redaction holds up a page's main thread. It bundles the web
 * module with esbuild, injects it into a page of a real browser and times its function there on
 * synthetic text. Log lines and hex bytes are both tried at 100 kB and at 1 MB. The large run
 * gives the absolute time, and the two sizes together show whether the cost grows faster than the
 * text does.
 */
import { join } from "node:path";
import { build } from "esbuild";
import { projectRoot } from "../../local/build/webBuild";
import type { Bench, Figure } from "../support/bench";
import { launchBrowser } from "../support/chromium";

const MEGABYTE = 1_000_000;
const LIMIT_MS = 100;

function repeatTo(length: number, piece: (index: number) => string): string {
  // The last piece usually overshoots, so the slice cuts the text to exactly `length`, perhaps in
  // the middle of a line. A piece that came back empty would keep this loop from ending.
  let text = "";
  for (let index = 0; text.length < length; index += 1) text += piece(index);
  return text.slice(0, length);
}

const logLine = (index: number) =>
  `2026-03-01 10:14:${index % 60}.123 [info] [janus] POST https://media.example.com/janus/${index}?token=abc${index} ` +
  `for ann${index}@example.com from 10.0.0.${index % 255} {"password":"a b","file":"/Users/ann/Cut ${index}.mov"}\n`;
/**
 * 37 and 256 share no factor, so the bytes run through all 256 values before they repeat: index 7
 * gives 259 % 256 = 3, written "03:".
 */
const hexByte = (index: number) => `${((index * 37) % 256).toString(16).padStart(2, "0").toUpperCase()}:`;

/** A report is built on the page's thread, while the video it reports on should go on moving. */
const bench: Bench = {
  async measure() {
    // Nothing is written to disk. The iife format with a global name puts the module's exports on
    // `globalThis.redaction`, where the function evaluated in the page finds them.
    const bundle = await build({
      entryPoints: [join(projectRoot, "web/analytics/connection-telemetry/redaction.ts")],
      bundle: true,
      format: "iife",
      globalName: "redaction",
      write: false,
    });
    const browser = await launchBrowser();
    try {
      const page = await browser.newPage();
      await page.addScriptTag({ content: bundle.outputFiles[0]?.text ?? "" });
      const milliseconds = (text: string) =>
        page.evaluate((input) => {
          const { redactTelemetryText } = (
            globalThis as unknown as { redaction: { redactTelemetryText(text: string): string } }
          ).redaction;
          const times = Array.from({ length: 5 }, () => {
            const startedAt = performance.now();
            redactTelemetryText(input);
            return performance.now() - startedAt;
          });
          // The third of five sorted times is the median, so a slow first run, before the engine
          // has optimised the code, does not decide the result.
          return times.sort((a, b) => a - b)[2] ?? 0;
        }, text);

      const figures: Figure[] = [];
      for (const [what, piece] of [
        ["log lines", logLine],
        ["hex bytes", hexByte],
      ] as const) {
        const small = await milliseconds(repeatTo(MEGABYTE / 10, piece));
        const large = await milliseconds(repeatTo(MEGABYTE, piece));
        // With 4 ms for the small text and 48 ms for the large one, the ratio is 48 / (10 * 4) =
        // 1.2. Strictly linear work gives 1, quadratic work would give about 10.
        figures.push(
          { what: `1 MB of ${what}`, value: large, unit: "ms", atMost: LIMIT_MS },
          {
            what: `1 MB of ${what} against ten times 100 kB`,
            value: large / (10 * small),
            unit: "times",
            atMost: 2,
            from: `${large.toFixed(1)} ms, ${small.toFixed(1)} ms`,
          },
        );
      }
      return figures;
    } finally {
      await browser.close();
    }
  },
};

export default bench;
