/** A field of fixed length, as binary digits. */
export const u = (bits: number, value: number) => value.toString(2).padStart(bits, "0");
/** Exp-Golomb codes, as binary digits. */
export const ue = (...values: number[]) =>
  values.map((value) => u(2 * Math.floor(Math.log2(value + 1)) + 1, value + 1)).join("");

/** Packs binary digits into a NAL unit, with its trailing bit and emulation prevention. */
export function nal(...fields: string[]): Uint8Array {
  const bytes: number[] = [];
  for (const digits of `${fields.join("")}1`.match(/.{1,8}/g) ?? []) {
    const byte = Number.parseInt(digits.padEnd(8, "0"), 2);
    if (byte <= 3 && bytes.at(-1) === 0 && bytes.at(-2) === 0) bytes.push(3);
    bytes.push(byte);
  }
  return Uint8Array.from(bytes);
}
