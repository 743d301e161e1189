import { mkdir, mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { NativeEngine } from "../native/nativeEngine";
import { AppIcons, type IconDebug } from "./appIcons";
import { AppNames, getTopLevelAppPath } from "./appNames";
import type { IconImage } from "./bundleIcon";
import { type CaptureSource, SourcePicker } from "./sourcePicker";
import { extractWindowNumber, WindowApps } from "./windowApps";

const image = (url: string): IconImage => ({
  isEmpty: () => url === "",
  toDataURL: () => url,
  resize: () => image(`${url} small`),
});

let folder: string;
/** What the system says about running applications. */
let listing: string;
let converted: string[];

beforeEach(async () => {
  for (const method of ["log", "warn", "error"] as const) vi.spyOn(console, method).mockReturnValue();
  folder = await mkdtemp(join(tmpdir(), "sources-"));
  converted = [];
  listing = [
    ' 1) "Keynote" ASN:0x0-0x1001:',
    '    bundleID="keynote"',
    `    bundle path="${folder}/Keynote.app"`,
    ' 2) "Go" ASN:0x0-0x1002:',
    '    bundle path="/Go.app"',
    '12) "Google Chrome" ASN:0x0-0x1003:',
    '    bundle path="/Google Chrome.app/Contents/Helper.app"',
    "",
  ].join("\n");
});
afterEach(() => rm(folder, { recursive: true, force: true }));

function open(platform: NodeJS.Platform, engine: NativeEngine | null, sources: CaptureSource[] = []) {
  const windowApps = new WindowApps(platform, () => engine);
  const appNames = new AppNames(async () => listing);
  const appIcons = new AppIcons({
    platform,
    getEngine: () => engine,
    windowApps,
    appNames,
    async run(_program, args) {
      converted.push(args.find((arg) => arg.endsWith(".icns")) ?? "");
      await writeFile(args[args.indexOf("--out") + 1] ?? "", "png");
      return "";
    },
    readImage: () => image("from file"),
    getFileIcon: async () => image("of file"),
  });
  const listSources = async () => sources;
  return new SourcePicker({ platform, listSources, windowApps, appNames, appIcons });
}

const source = (id: string, name: string, thumbnail = "picture", appIcon = ""): CaptureSource => ({
  id,
  name,
  display_id: "",
  thumbnail: image(thumbnail),
  appIcon: image(appIcon),
});

async function bundle(name: string, iconFile: string, files: string[]): Promise<string> {
  const path = join(folder, name);
  await mkdir(join(path, "Contents/Resources"), { recursive: true });
  const plist = `<key>CFBundleIconFile</key>\n<string>${iconFile}</string>`;
  await writeFile(join(path, "Contents/Info.plist"), plist);
  for (const file of files) await writeFile(join(path, "Contents/Resources", file), "");
  return path;
}

test("production tools are hidden by their title or their application, screens never", async () => {
  const engine = { listWindows: () => [{ windowId: 7, name: "Adobe Premiere Pro", exePath: "p.exe" }] };
  const picker = open("win32", engine, [
    source("screen:0:0", "Unity", ""),
    source("window:7:0", "Untitled Sequence 01"),
    source("window:8:0", "Community notes"),
    source("window:9:0", "Letter"),
    source("window:10:0", "No picture", ""),
  ]);
  const entries = await picker.handleGetSourcesWithThumbnails();
  expect(entries.map(({ name, thumbnail }) => [name, thumbnail])).toEqual([
    ["Unity", null],
    ["Letter", "picture"],
  ]);
});

test.each([
  ["Quarterly plan - Keynote", "Keynote", "Keynote.app"],
  ["Inbox · Google Chrome", "Google Chrome", "Helper.app"],
  ["Chess: go", "Go", "Go.app"],
  ["Googly", null, undefined],
  ["Keynotes", "Keynote", undefined],
])("the application in the title '%s'", async (title, name, pathEnd) => {
  const names = new AppNames(async () => listing);
  expect(await names.nameInTitle(title)).toBe(name);
  expect((await names.getAppPathFromSourceName(title))?.split("/").at(-1)).toBe(pathEnd);
});

test("reads window numbers and outer bundle paths", () => {
  expect(["window:12:0", "window:x:0", "screen:1:0"].map(extractWindowNumber)).toEqual([12, null, null]);
  expect(getTopLevelAppPath("/A/Outer.APP/Contents/Inner.app/x")).toBe("/A/Outer.APP");
  expect(getTopLevelAppPath("/usr/bin")).toBe("/usr/bin");
});

test("a window keeps its name while the engine's list is empty for a moment", async () => {
  vi.useFakeTimers({ toFake: ["Date"] });
  let windows = [{ windowId: 7, name: "Letters" }];
  const picker = open("win32", { listWindows: () => windows }, [source("window:7:0", "Dear Ann")]);
  await picker.handleGetSourcesWithThumbnails();
  windows = [];
  vi.advanceTimersByTime(6_000);
  expect(await picker.handleGetSourcesWithThumbnails()).toMatchObject([{ appName: "Letters" }]);
  vi.useRealTimers();
});

const iconOf = async (picker: SourcePicker) => {
  const [entry] = await picker.handleGetSourcesWithThumbnails();
  const { branch, failureStage } = (entry?.iconDebug ?? {}) as Partial<IconDebug>;
  return [entry?.appIcon, branch, failureStage];
};

test("on macOS the icon comes from the outer bundle, by the file it names or a common name", async () => {
  const path = await bundle("Outer.app", "Letter", ["Letter.icns", "app.icns"]);
  const listWindows = () =>
    [7, 8].map((windowId) => ({ windowId, name: "x", bundlePath: `${path}/Contents/Inner.app` }));
  // For two windows of one program, its icon is converted once.
  const sources = [source("window:7:0", "Dear Ann"), source("window:8:0", "Dear Ben")];
  expect(await iconOf(open("darwin", { listWindows }, sources))).toEqual([
    "from file",
    "mac-pid-bundle",
    undefined,
  ]);
  await bundle("Outer.app", "../../../Secret", []);
  await writeFile(join(folder, "Secret.icns"), "");
  await iconOf(open("darwin", { listWindows }, sources));
  expect(converted).toEqual([
    `${path}/Contents/Resources/Letter.icns`,
    `${path}/Contents/Resources/app.icns`,
  ]);
});

test.each<[string, NodeJS.Platform, NativeEngine, CaptureSource, unknown[]]>([
  [
    "the engine's",
    "win32",
    { listWindows: () => [{ windowId: 7, name: "x", exePath: "x.exe" }], getAppIconPng: () => "engine's" },
    source("window:7:0", "x"),
    ["engine's", "win-shell32-jumbo", undefined],
  ],
  [
    "the file's",
    "win32",
    { listWindows: () => [{ windowId: 7, name: "x", exePath: "x.exe" }] },
    source("window:7:0", "x"),
    ["of file", "win-shell-getfileicon", undefined],
  ],
  ["none without a program", "win32", {}, source("window:7:0", "x"), [null, "none", "name-resolution"]],
  ["none on macOS", "darwin", {}, source("window:7:0", "x"), [null, "none", "path-not-found"]],
  [
    "the listing's own",
    "linux",
    {},
    source("window:7:0", "x", "picture", "own"),
    ["own small", "desktop-capturer-fallback", undefined],
  ],
  ["a screen's", "darwin", {}, source("screen:0:0", "x"), [null, "none", "unknown"]],
])("the icon: %s", async (_which, platform, engine, entry, expected) => {
  expect(await iconOf(open(platform, engine, [entry]))).toEqual(expected);
});
