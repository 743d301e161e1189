import { existsSync } from "node:fs";
import { readFile, rm } from "node:fs/promises";
import { basename, join } from "node:path";
import type { RunCommand } from "../core/runCommand";

/** The part of the platform's images that icons need. */
export interface IconImage {
  isEmpty(): boolean;
  toDataURL(): string;
  resize(options: { width: number; height: number; quality: "best" }): IconImage;
}

export interface BundleIconDeps {
  run: RunCommand;
  readImage(path: string): IconImage;
}

const COMMON_NAMES = ["AppIcon.icns", "app.icns", "icon.icns"];

/** The file that the bundle's description names. That text comes from outside and must not lead elsewhere. */
async function namedIconFile(bundlePath: string): Promise<string[]> {
  try {
    const plist = await readFile(join(bundlePath, "Contents/Info.plist"), "utf8");
    const name = /<key>CFBundleIconFile<\/key>\s*<string>([^<]*)<\/string>/.exec(plist)?.[1];
    if (!name || basename(name) !== name || name === "..") return [];
    return [name.endsWith(".icns") ? name : `${name}.icns`];
  } catch {
    return [];
  }
}

export async function getIconFromAppBundle(bundlePath: string, deps: BundleIconDeps): Promise<string | null> {
  const resources = join(bundlePath, "Contents/Resources");
  if (!bundlePath.endsWith(".app") || !existsSync(resources)) return null;
  for (const name of [...(await namedIconFile(bundlePath)), ...COMMON_NAMES]) {
    const file = join(resources, name);
    const icon = existsSync(file) ? await convertIcnsToPng(file, deps) : null;
    if (icon) return icon;
  }
  return null;
}

async function convertIcnsToPng(path: string, { run, readImage }: BundleIconDeps): Promise<string | null> {
  const output = `/tmp/icon_${Date.now()}_${Math.random().toString(36).slice(2, 11)}.png`;
  try {
    await run("sips", ["-s", "format", "png", path, "--out", output, "--resampleWidth", "128"]);
    if (!existsSync(output)) return null;
    const image = readImage(output);
    return image.isEmpty() ? null : image.toDataURL();
  } catch {
    return null;
  } finally {
    await rm(output, { force: true }).catch(() => {});
  }
}
