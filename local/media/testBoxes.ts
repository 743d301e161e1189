// For the MP4 boxes that ffmpeg cannot be made to write.

export const hex = (digits: string) => Buffer.from(digits.replaceAll(" ", ""), "hex");

/** Big-endian 32-bit words; negative ones in two's complement. */
export function uint32s(...words: number[]): Buffer<ArrayBuffer> {
  return Buffer.from(Uint32Array.from(words).buffer).swap32();
}

export function box(type: string, ...parts: Uint8Array[]): Buffer<ArrayBuffer> {
  const body = Buffer.concat(parts);
  return Buffer.concat([uint32s(8 + body.length), Buffer.from(type), body]);
}
