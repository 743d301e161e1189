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
