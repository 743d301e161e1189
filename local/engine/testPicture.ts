import { blackFrame, type Picture, type Size } from "./picture";

/** The number is written as a row of black and white cells: it survives scaling and heavy compression. */
const BITS = 16;
export const CELL_OF_WIDTH = 1 / 32;
const ROW_TOP_OF_HEIGHT = 1 / 18;

/** Three columns by five rows, one text a digit. */
const DIGITS = [
  "111101101101111",
  "010110010010111",
  "111001111100111",
  "111001111001111",
  "101101111001001",
  "111100111001111",
  "111100111101111",
  "111001001001001",
  "111101111101111",
  "111101111001111",
];

const WHITE = 235;
const BLACK = 16;

/** U and V. */
export type Tint = readonly [u: number, v: number];

/** A test pattern that carries its frame number: in digits for people, in cells for `readFrameNumber`. */
export function drawTestPicture(size: Size, number: number, tint?: Tint): Picture {
  const picture = blackFrame(size);
  const { width, height, data } = picture;
  const box = (x: number, y: number, w: number, h: number, luma: number) => {
    const left = Math.round(x);
    const right = Math.min(width, Math.round(x + w));
    const bottom = Math.min(height, Math.round(y + h));
    for (let row = Math.round(y); row < bottom; row++) {
      data.fill(luma, row * width + left, row * width + right);
    }
  };
  data.fill(70, 0, width * height);
  if (tint) data.fill(tint[0], width * height).fill(tint[1], width * height * 1.25);

  const cell = width * CELL_OF_WIDTH;
  const top = height * ROW_TOP_OF_HEIGHT;
  for (let bit = 0; bit < BITS; bit++) {
    box(cell * (bit + 1), top, cell, cell, (number >> bit) & 1 ? WHITE : BLACK);
  }

  const dot = height / 24;
  let x = width / 2 - (String(number).length * dot * 4) / 2;
  for (const digit of String(number)) {
    const dots = DIGITS[Number(digit)] ?? "";
    for (let i = 0; i < dots.length; i++) {
      if (dots[i] === "1") box(x + (i % 3) * dot, height * 0.4 + Math.floor(i / 3) * dot, dot, dot, WHITE);
    }
    x += dot * 4;
  }

  box(((number * 8) % 1000) * (width / 1000) * 0.9, height * 0.8, width / 10, height / 12, 180);
  return picture;
}

/** Takes the brightness (0 to 255) at a place given in fractions of width and height. */
export function readFrameNumber(lumaAt: (x: number, y: number) => number, shape = 16 / 9): number {
  let number = 0;
  const y = ROW_TOP_OF_HEIGHT + (CELL_OF_WIDTH * shape) / 2;
  for (let bit = 0; bit < BITS; bit++) {
    if (lumaAt(CELL_OF_WIDTH * (bit + 1.5), y) > 125) number |= 1 << bit;
  }
  return number;
}

/** Where `readFrameNumber` looks in a 16:9 picture. */
export const NUMBER_CELLS: [x: number, y: number][] = [];
readFrameNumber((x, y) => NUMBER_CELLS.push([x, y]));

export function numberOfFrame({ width, height, data }: Picture): number {
  const lumaAt = (x: number, y: number) => data[Math.floor(y * height) * width + Math.floor(x * width)] ?? 0;
  return readFrameNumber(lumaAt, width / height);
}
