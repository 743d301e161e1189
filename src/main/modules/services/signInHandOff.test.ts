import { existsSync, mkdtempSync, rmSync, utimesSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { SignInHandOff } from "./signInHandOff";

const LINK = "quorvane://callback?code=c1";
let folder: string;
let codeFile: string;
let sent: string[];
let window: boolean;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "signin-"));
  codeFile = join(folder, "auth-token.tmp");
  sent = [];
  window = true;
  vi.useFakeTimers();
  vi.spyOn(console, "log").mockReturnValue();
});
afterEach(() => {
  vi.useRealTimers();
  rmSync(folder, { recursive: true });
});

const handOff = (platform: NodeJS.Platform): SignInHandOff =>
  new SignInHandOff({
    platform,
    codeFile,
    sendCode(code) {
      if (window) sent.push(code);
      return window;
    },
    bringWindowForward: () => {},
    keepToken: () => {},
  });

test("a code is a repeat for exactly two minutes", () => {
  const codes = handOff("linux");
  expect([0, 120_000, 120_001].map((now) => codes.claimOAuthCode("c", now))).toEqual([true, false, true]);
});

describe("a code for a page that does not listen yet", () => {
  test("waits until it does, and is sent once", () => {
    const codes = handOff("darwin");
    window = false;
    codes.handleOAuthCallback(LINK);
    window = true;
    vi.advanceTimersByTime(120_000);
    codes.setPageListens(true);
    codes.setPageListens(false);
    codes.setPageListens(true);
    expect(sent).toEqual(["c1"]);
  });

  test("is dropped after two minutes", () => {
    const codes = handOff("darwin");
    window = false;
    codes.handleOAuthCallback(LINK);
    window = true;
    vi.advanceTimersByTime(120_001);
    codes.setPageListens(true);
    expect(sent).toEqual([]);
  });
});

test("a listening page gets the code once, however often the link arrives", () => {
  const codes = handOff("darwin");
  codes.setPageListens(true);
  codes.handleOAuthCallback(LINK);
  codes.handleOAuthCallback(LINK);
  codes.setPageListens(false);
  codes.setPageListens(true);
  expect(sent).toEqual(["c1"]);
  expect(existsSync(codeFile)).toBe(false);
});

describe("the hand-off file of Windows", () => {
  test("replays the code once and ends the watcher", () => {
    const codes = handOff("win32");
    codes.setPageListens(true);
    expect(codes.startWatching()).toBe(true);
    codes.handleOAuthCallback(LINK);
    vi.advanceTimersByTime(500);
    expect(sent).toEqual(["c1", "c1"]);
    writeFileSync(codeFile, "c2");
    vi.advanceTimersByTime(5000);
    expect(sent).toHaveLength(2);
  });

  test("is ignored when old, and watched for two minutes from the first start", () => {
    const codes = handOff("win32");
    codes.startWatching();
    writeFileSync(codeFile, "old");
    const past = Date.now() / 1000 - 121;
    utimesSync(codeFile, past, past);
    vi.advanceTimersByTime(60_000);
    expect({ sent, left: existsSync(codeFile) }).toEqual({ sent: [], left: false });
    codes.startWatching();
    vi.advanceTimersByTime(60_000);
    writeFileSync(codeFile, "late");
    vi.advanceTimersByTime(5000);
    expect(sent).toEqual([]);
  });

  test("goes with the code when someone else signs in meanwhile", () => {
    const codes = handOff("win32");
    codes.handleOAuthCallback(LINK);
    expect(existsSync(codeFile)).toBe(true);
    codes.forgetKeptCode();
    expect(existsSync(codeFile)).toBe(false);
  });

  test("does not exist elsewhere", () => {
    expect(handOff("darwin").startWatching()).toBe(false);
  });
});
