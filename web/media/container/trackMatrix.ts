import { childBoxes, findBox, handlerTypeOf, rootBox, viewOf } from "./boxes";

/** 1 in 16.16 fixed point. */
const UNITY = 0x1_0000;

/** Whether the first video track is rotated, mirrored or scaled, which decoded frames wouldn't show. */
export function hasTransformedVideoTrack(moov: Uint8Array): boolean {
  const trak = childBoxes(moov, rootBox(moov)).find(
    (box) => box.type === "trak" && handlerTypeOf(moov, box) === "vide",
  );
  const tkhd = trak && findBox(moov, trak, "tkhd");
  if (!tkhd) return false;
  const matrixAt = tkhd.body + (moov[tkhd.body] === 1 ? 52 : 40);
  if (matrixAt + 20 > tkhd.end) return false;
  const [a, b, c, d] = [0, 4, 12, 16].map((at) => viewOf(moov).getInt32(matrixAt + at));
  return a !== UNITY || b !== 0 || c !== 0 || d !== UNITY;
}
