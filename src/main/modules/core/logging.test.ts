import { beforeEach, expect, test, vi } from "vitest";
import { createLogger, recentLogLinesSince, recentLogMark, setLogLevel } from "./logging";

const log = createLogger("Test");
beforeEach(() => {
  for (const kind of ["log", "warn", "error"] as const) vi.spyOn(console, kind).mockReturnValue();
  setLogLevel("info");
});

test("the last 500 lines can be read back, oldest first", () => {
  const mark = recentLogMark();
  for (let line = 1; line <= 600; line += 1) log.info(line);
  expect(recentLogMark()).toBe(mark + 600);
  const lines = recentLogLinesSince(mark);
  expect([lines.length, lines[0]?.split(" ").at(-1), lines.at(-1)?.split(" ").at(-1)]).toEqual([
    500,
    "101",
    "600",
  ]);
});

test("a suppressed line is not remembered, an unknown level changes nothing", () => {
  setLogLevel("Warn");
  setLogLevel("loud");
  const mark = recentLogMark();
  log.info("quiet");
  log.warn("heard");
  expect(recentLogLinesSince(mark)).toEqual([expect.stringMatching(/Z\] \[WARN\] \[Test\] heard$/)]);
});

test("any value can be logged", () => {
  const cyclic: Record<string, unknown> = {};
  cyclic.self = cyclic;
  const mark = recentLogMark();
  log.info(null, undefined, { a: 1 }, cyclic, new TypeError("no"), Object.create(null));
  expect(recentLogLinesSince(mark)[0]).toContain('null undefined {"a":1} [object Object] TypeError: no {}');
});
