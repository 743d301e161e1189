/** A Gaussian: an ellipsoid that fades outwards. Axes point right, up and towards the viewer. */
export interface Splat {
  centre: readonly [number, number, number];
  /** Standard deviations along the axes. */
  scales: readonly [number, number, number];
  /** 0 to 255 each. */
  colour: readonly [number, number, number];
}

const SPLAT_BYTES = 32;
/** The identity, each component moved from [-1, 1] to a byte. */
const NOT_TURNED = [255, 128, 128, 128];

/**
 * A ".splat" file: position, scale, RGBA and rotation of each splat. Files of this kind come from cameras, whose
 * y axis points down and whose z axis points away from the viewer.
 */
export function writeSplatFile(splats: readonly Splat[]): Buffer {
  const bytes = Buffer.alloc(splats.length * SPLAT_BYTES);
  splats.forEach(({ centre: [x, y, z], scales, colour }, index) => {
    const at = index * SPLAT_BYTES;
    for (const [field, value] of [x, -y, -z, ...scales].entries()) bytes.writeFloatLE(value, at + 4 * field);
    bytes.set([...colour, 255, ...NOT_TURNED], at + 24);
  });
  return bytes;
}

/** Reads about `limit` splats, evenly spread over the file. */
export function sampleSplatFile(bytes: Buffer, limit: number): Splat[] {
  const count = Math.floor(bytes.length / SPLAT_BYTES);
  const step = Math.max(1, Math.ceil(count / limit));
  const splats: Splat[] = [];
  for (let index = 0; index < count; index += step) {
    const at = index * SPLAT_BYTES;
    const float = (field: number) => bytes.readFloatLE(at + 4 * field);
    splats.push({
      centre: [float(0), -float(1), -float(2)],
      scales: [float(3), float(4), float(5)],
      colour: [bytes.readUInt8(at + 24), bytes.readUInt8(at + 25), bytes.readUInt8(at + 26)],
    });
  }
  return splats;
}
