/*
 * Lists what can be captured, each source with an id, a name and a thumbnail. getSources takes its
 * entries from listEntries, keeps those of the wanted types and has the thumbnails made side by
 * side: grab captures an entry that has a window, drawCard paints one that has none. Both hand an
 * ffmpeg command to run, which gives an empty image when that command fails, so one bad thumbnail
 * does not spoil the list.
 */
import { spawn } from "node:child_process";
import type { SourcesOptions } from "electron";
import {
  type DisplayWindow,
  describeWindowLater,
  grabArguments,
  listDisplayWindows,
} from "../../engine/displayWindows";
import type { Size } from "../../engine/picture";
import { NativeImage } from "./nativeImage";

interface Source {
  id: string;
  name: string;
  thumbnail: NativeImage;
  display_id: string;
  appIcon: NativeImage | null;
}

const DEFAULT_THUMBNAIL = { width: 150, height: 150 };
const GRAB_WITHIN_MS = 15_000;

/** Without a display there is still something to choose: ids and names as on a desk with two windows. */
const SOURCES_WITHOUT_DISPLAY = [
  ["screen:0:0", "Entire screen"],
  ["window:1:0", "Storyboard"],
  ["window:2:0", "Color Grading"],
] as const;

/** A screenshot of a window or of the whole display; empty when it cannot be taken. */
async function grab(window: DisplayWindow, { width, height }: Size): Promise<NativeImage> {
  const source = grabArguments(window);
  if (!source) return new NativeImage();
  // The source's own filters come before the scaling, which fits the picture inside the size and
  // keeps its shape: 1920x1080 asked for as 150x150 becomes about 150x84.
  const filters = [...source.filters, `scale=w=${width}:h=${height}:force_original_aspect_ratio=decrease`];
  return run("ffmpeg", [
    // All windows are captured at once, so skip the stream probing that a single frame does not need.
    ...["-threads", "1", "-filter_threads", "1", "-probesize", "32"],
    ...["-loglevel", "error", "-draw_mouse", "0", ...source.input],
    ...["-frames:v", "1", "-vf", filters.join(","), "-c:v", "png", "-f", "image2pipe", "-"],
  ]);
}

/**
 * The name goes into the filter text as it stands. That suits the fixed names above; a colon or
 * comma in a name would be read as filter syntax.
 */
function drawCard(name: string, { width, height }: Size): Promise<NativeImage> {
  const card = `color=0x26324a:s=${width}x${height}`;
  const text = `drawtext=text=${name}:fontcolor=white:fontsize=h/8:x=(w-tw)/2:y=(h-th)/2`;
  return run("ffmpeg", [
    ...["-loglevel", "error", "-f", "lavfi", "-i", `${card},${text}`],
    ...["-frames:v", "1", "-c:v", "png", "-f", "image2pipe", "-"],
  ]);
}

/**
 * Resolves on failure too. A program that cannot start raises "error"; one that outlives the
 * timeout is killed and closes without code 0. If "close" follows "error", its resolve has no
 * effect.
 */
function run(program: string, args: string[]): Promise<NativeImage> {
  return new Promise((resolve) => {
    const child = spawn(program, args, { stdio: ["ignore", "pipe", "ignore"], timeout: GRAB_WITHIN_MS });
    const pieces: Buffer[] = [];
    child.stdout.on("data", (piece: Buffer) => pieces.push(piece));
    child.on("error", () => resolve(new NativeImage()));
    // "close" comes after the output has ended, so the pieces are complete here; "exit" could come
    // earlier.
    child.on("close", (code) => resolve(new NativeImage(code === 0 ? Buffer.concat(pieces) : undefined)));
  });
}

type Entry = readonly [id: string, name: string, window?: DisplayWindow];

async function listEntries(): Promise<readonly Entry[]> {
  const display = await describeWindowLater();
  if (!display) return SOURCES_WITHOUT_DISPLAY;
  const windows = await listDisplayWindows();
  return [
    ["screen:0:0", "Entire screen", display],
    ...windows.map((window): Entry => [`window:${window.windowId}:0`, window.title, window]),
  ];
}

export const desktopCapturer = {
  async getSources({ types, thumbnailSize = DEFAULT_THUMBNAIL }: SourcesOptions): Promise<Source[]> {
    // An id begins with its type, so "window:2:0" is kept for the type "window".
    const wanted = (await listEntries()).filter(([id]) => types.some((type) => id.startsWith(type)));
    // A size of 0 or 1 in either direction means that no picture is wanted, and ffmpeg is not
    // started at all.
    const hasPictures = thumbnailSize.width > 1 && thumbnailSize.height > 1;
    const picture = (name: string, window?: DisplayWindow): Promise<NativeImage> =>
      window ? grab(window, thumbnailSize) : drawCard(name, thumbnailSize);
    return Promise.all(
      wanted.map(async ([id, name, window]) => ({
        id,
        name,
        thumbnail: hasPictures ? await picture(name, window) : new NativeImage(),
        display_id: id.startsWith("screen") ? "0" : "",
        appIcon: null,
      })),
    );
  },
};
