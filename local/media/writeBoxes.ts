/** Big-endian 32-bit words; negative ones in two's complement. */
export function uint32s(...words: number[]): Buffer<ArrayBuffer> {
  return Buffer.from(Uint32Array.from(words).buffer).swap32();
}

export function uint16s(...words: number[]): Buffer<ArrayBuffer> {
  return Buffer.from(Uint16Array.from(words).buffer).swap16();
}

export const hex = (digits: string) => Buffer.from(digits.replaceAll(" ", ""), "hex");

/** Returns an MP4 box with these parts as its body. */
export function box(type: string, ...parts: Uint8Array[]): Buffer<ArrayBuffer> {
  const body = Buffer.concat(parts);
  return Buffer.concat([uint32s(8 + body.length), Buffer.from(type), body]);
}
