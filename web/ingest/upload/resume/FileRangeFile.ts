import type { DesktopApi, GrantedFile } from "../../../../src/shared/desktopApi";
import { isSameGrantedFile } from "./resumeRecord";

/** The desktop process sends each answer as one message, and ends with all its windows over one that is too large. */
export const LARGEST_READ_BYTES = 64 * 1024 * 1024;

/** Returns the bytes from `start` up to, not including, `end`. */
type ReadRange = (start: number, end: number) => Promise<Uint8Array<ArrayBuffer>>;

/** A `Blob`-like view of a byte range that is read on demand. Browser APIs don't accept it as a `Blob`. */
class FileRangeBlob {
  readonly size: number;

  constructor(
    private readonly read: ReadRange,
    private readonly start: number,
    end: number,
    readonly type = "",
  ) {
    this.size = end - start;
  }

  slice(start = 0, end = this.size, type = ""): FileRangeBlob {
    const offsetOf = (position: number) => {
      const whole = Math.trunc(position);
      return this.start + (whole < 0 ? Math.max(0, this.size + whole) : Math.min(whole, this.size));
    };
    return new FileRangeBlob(this.read, offsetOf(start), Math.max(offsetOf(start), offsetOf(end)), type);
  }

  async arrayBuffer(): Promise<ArrayBuffer> {
    if (this.size === 0) return new ArrayBuffer(0);
    const { buffer, byteOffset, byteLength } = await this.read(this.start, this.start + this.size);
    return byteLength === buffer.byteLength ? buffer : buffer.slice(byteOffset, byteOffset + byteLength);
  }
}

/** A picked file that the desktop shell reads: a reload has lost its handle, or the handle is of no use any more. */
export class FileRangeFile extends FileRangeBlob {
  readonly name: string;
  readonly path: string;
  readonly lastModified: number;

  constructor(
    { name, type, path, size, mtimeMs }: GrantedFile & { name: string; type: string },
    files: Pick<DesktopApi["files"], "stat" | "readRange">,
  ) {
    const read: ReadRange = async (start, end) => {
      const bytes = readInPieces((from, to) => files.readRange(path, from, to), start, end);
      await bytes.catch(() => {});
      // As the browser does for a picked file: its upload must not go on with parts of another version.
      if (!isSameGrantedFile({ size, mtimeMs }, await files.stat(path)))
        throw new DOMException("The file was changed or moved", "NotReadableError");
      return bytes;
    };
    super(read, 0, size, type || "video/mp4");
    this.name = name;
    this.path = path;
    this.lastModified = Math.trunc(mtimeMs);
  }
}

async function readInPieces(read: ReadRange, start: number, end: number): ReturnType<ReadRange> {
  if (end - start <= LARGEST_READ_BYTES) return read(start, end);
  const bytes = new Uint8Array(end - start);
  for (let at = start; at < end; at += LARGEST_READ_BYTES) {
    bytes.set(await read(at, Math.min(at + LARGEST_READ_BYTES, end)), at - start);
  }
  return bytes;
}
