export type Bytes = Uint8Array<ArrayBuffer>;

/** Anything that can be read by byte range: a `Blob`, or a file that the desktop shell reads for the page. */
export interface ByteSource {
  readonly size: number;
  slice(start: number, end: number): { arrayBuffer(): Promise<ArrayBuffer> };
}

export interface SourceFile extends ByteSource {
  readonly name: string;
}

/** Reads [start, end). The result is shorter when the file ends earlier. */
export async function readRange(file: ByteSource, start: number, end: number): Promise<Bytes> {
  return new Uint8Array(await file.slice(start, Math.min(end, file.size)).arrayBuffer());
}

const READ_LIMIT_MS = 5_000;

/** Whether a byte of the file can be read. A drive that is away may also leave the read without an answer. */
export function isReadable(file: Pick<ByteSource, "slice">): Promise<boolean> {
  return new Promise((resolve) => {
    const limit = setTimeout(() => resolve(false), READ_LIMIT_MS);
    const answer = (isRead: boolean) => {
      clearTimeout(limit);
      resolve(isRead);
    };
    new Promise((read) => read(file.slice(0, 1).arrayBuffer())).then(
      () => answer(true),
      () => answer(false),
    );
  });
}
