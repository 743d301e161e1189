import { type FileHandle, open, stat } from "node:fs/promises";
import { isAbsolute } from "node:path";
import type { GrantedFile } from "../../../shared/desktopApi";
import { errorText } from "../core/errorText";
import type { Logger } from "../core/logging";

/** The page remuxes a fragmented MP4 whole, which is capped at this size. */
export const MAX_READ_BYTES = 1024 * 1024 * 1024;

export const notGranted = () => new Error("File not granted for reading");

async function recordOf(path: string): Promise<GrantedFile | null> {
  const found = await stat(path);
  return found.isFile() ? { path, size: found.size, mtimeMs: found.mtimeMs } : null;
}

/** Which files each page may read: only those that the user picked in it. */
export class FileGrants {
  private readonly pathsOfPage = new Map<number, Set<string>>();

  constructor(private readonly log: Pick<Logger, "warn">) {}

  async grant(pageId: number, path: unknown): Promise<GrantedFile | null> {
    if (typeof path !== "string" || !isAbsolute(path)) return null;
    try {
      const record = await recordOf(path);
      if (record) this.pathsOf(pageId).add(path);
      return record;
    } catch (error) {
      this.log.warn(`grant-read: cannot stat file: ${errorText(error)}`);
      return null;
    }
  }

  async stat(pageId: number, path: unknown): Promise<GrantedFile | null> {
    return this.isGranted(pageId, path) ? recordOf(path).catch(() => null) : null;
  }

  async readRange(
    pageId: number,
    path: unknown,
    start: unknown,
    end: unknown,
  ): Promise<Uint8Array<ArrayBuffer>> {
    if (!this.isGranted(pageId, path)) throw notGranted();
    if (!isOffset(start) || !isOffset(end) || end < start) throw new Error("Invalid byte range");
    if (end - start > MAX_READ_BYTES) throw new Error("Byte range too large");
    if (end === start) return new Uint8Array(0);
    const file = await open(path, "r");
    try {
      return await readBytes(file, start, end);
    } finally {
      await file.close();
    }
  }

  revoke(pageId: number, path: unknown): boolean {
    return this.pathsOfPage.get(pageId)?.delete(path as string) ?? false;
  }

  dropPage(pageId: number): void {
    this.pathsOfPage.delete(pageId);
  }

  private isGranted(pageId: number, path: unknown): path is string {
    return this.pathsOfPage.get(pageId)?.has(path as string) ?? false;
  }

  private pathsOf(pageId: number): Set<string> {
    const paths = this.pathsOfPage.get(pageId) ?? new Set();
    this.pathsOfPage.set(pageId, paths);
    return paths;
  }
}

function isOffset(value: unknown): value is number {
  return Number.isSafeInteger(value) && (value as number) >= 0;
}

/** Of exactly the size read: a view would cross to the page with all the memory behind it. */
async function readBytes(file: FileHandle, start: number, end: number): Promise<Uint8Array<ArrayBuffer>> {
  const { size } = await file.stat();
  const bytes = new Uint8Array(Math.max(0, Math.min(end, size) - start));
  let filled = 0;
  while (filled < bytes.length) {
    const { bytesRead } = await file.read(bytes, filled, bytes.length - filled, start + filled);
    if (bytesRead === 0) break;
    filled += bytesRead;
  }
  return filled === bytes.length ? bytes : bytes.slice(0, filled);
}
