/** Returns the bytes from `start` up to, not including, `end`. */
export type ReadRange = (start: number, end: number) => Promise<Uint8Array<ArrayBuffer>>;

/** A `Blob`-like view of a byte range that is read on demand. Browser APIs don't accept it as a `Blob`. */
export class FileRangeBlob {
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

/** A file that the desktop shell reads for the page: a reload destroys the picked `File`. */
export class FileRangeFile extends FileRangeBlob {
  readonly name: string;
  readonly path: string;
  readonly lastModified: number;

  constructor(file: {
    read: ReadRange;
    size: number;
    type: string;
    path: string;
    name: string;
    lastModified: number;
  }) {
    super(file.read, 0, file.size, file.type);
    this.name = file.name;
    this.path = file.path;
    this.lastModified = file.lastModified;
  }
}
