import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { recentLogLinesSince, recentLogMark } from "./logging";
import { findProtocolUrl, initializeSingleInstance } from "./singleInstance";

vi.mock("electron", () => ({ app: {} }));

test.each([
  [["app", "--flag", "quorvane://open"], "quorvane://open"],
  [["app", "https://elsewhere", "quorvane://open"], "quorvane://open"],
  [["app", "Tessavon-Old://open", "quorvane://open"], "Tessavon-Old://open"],
  [["app", "https://elsewhere"], undefined],
])("the link in %j is %j", (args, link) => {
  expect(findProtocolUrl(args, "quorvane")).toBe(link);
});

describe("a launch", () => {
  const LINK = "quorvane://callback?code=geheim";
  let folder: string;
  let linkFile: string;
  let secondLaunch: (event: unknown, argv: string[]) => void;
  const seen: string[] = [];

  beforeEach(() => {
    folder = mkdtempSync(join(tmpdir(), "instance-"));
    linkFile = join(folder, "protocol-url.tmp");
    seen.length = 0;
    vi.useFakeTimers();
    vi.spyOn(console, "log").mockReturnValue();
    vi.spyOn(console, "warn").mockReturnValue();
  });
  afterEach(() => {
    vi.useRealTimers();
    rmSync(folder, { recursive: true });
  });

  const launch = (platform: NodeJS.Platform, first: boolean) =>
    initializeSingleInstance({
      app: {
        requestSingleInstanceLock: () => first,
        on: (_event, listener) => {
          secondLaunch = listener;
        },
        getPath: () => folder,
        quit: () => seen.push("quit"),
      },
      platform,
      scheme: "quorvane",
      handleDeepLink: (url) => seen.push(url),
      createWindow: vi.fn(),
      focusMainWindow: () => seen.push("focus"),
      argv: ["app", LINK],
    });

  test("hands its link over and quits when another copy runs; only Windows leaves a file", () => {
    expect(launch("linux", false).hasLock).toBe(false);
    expect(existsSync(linkFile)).toBe(false);
    launch("win32", false);
    expect(readFileSync(linkFile, "utf8")).toBe(LINK);
    expect(seen).toEqual(["quit", "quit"]);
  });

  test("opens the link of a later launch, and never logs what it carries", () => {
    const mark = recentLogMark();
    launch("linux", true);
    secondLaunch(null, ["app", LINK]);
    secondLaunch(null, ["app"]);
    expect(seen).toEqual([LINK, "focus", "focus"]);
    expect(recentLogLinesSince(mark).join()).not.toContain("geheim");
  });

  test("on Windows reads the link file once, until it is disposed of", () => {
    const instance = launch("win32", true);
    writeFileSync(linkFile, ` ${LINK}\n`);
    vi.advanceTimersByTime(1500);
    writeFileSync(linkFile, "  ");
    vi.advanceTimersByTime(500);
    expect(seen).toEqual([LINK, "focus"]);
    expect(existsSync(linkFile)).toBe(false);
    if (instance.hasLock) instance.dispose();
    writeFileSync(linkFile, LINK);
    vi.advanceTimersByTime(1500);
    expect(seen).toHaveLength(2);
  });
});
