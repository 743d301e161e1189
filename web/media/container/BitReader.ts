/** Reads a bitstream, most significant bit first. Throws at the end of the bytes. */
export class BitReader {
  /** In bits, from the start. */
  position = 0;

  constructor(private readonly bytes: Uint8Array) {}

  readBits(count: number): number {
    if (count > 32) throw new Error("readBits: max 32 bits per call");
    let value = 0;
    for (let i = 0; i < count; i++) value = value * 2 + this.nextBit("readBits");
    return value;
  }

  readFlag(): boolean {
    return this.readBits(1) === 1;
  }

  skip(count: number): void {
    for (let left = count; left > 0; left -= 32) this.readBits(Math.min(32, left));
  }

  /** Unsigned Exp-Golomb. */
  readUe(): number {
    let zeros = 0;
    while (zeros < 32 && this.nextBit("readUe") === 0) zeros++;
    return 2 ** zeros - 1 + this.readBits(zeros);
  }

  /** Signed Exp-Golomb. */
  readSe(): number {
    const code = this.readUe();
    return code % 2 === 1 ? (code + 1) / 2 : 0 - code / 2;
  }

  /** Skips Exp-Golomb values; signed and unsigned ones have the same length. */
  skipGolomb(count: number): void {
    for (let i = 0; i < count; i++) this.readUe();
  }

  private nextBit(caller: string): number {
    const byte = this.bytes[this.position >> 3];
    if (byte === undefined) throw new Error(`${caller}: EOF`);
    return (byte >> (7 - (this.position++ & 7))) & 1;
  }
}
