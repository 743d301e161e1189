export interface Size {
  width: number;
  height: number;
}

/** Planar 4:2:0: luma, then both chroma planes at half the size. Width and height are even. */
export interface Picture extends Size {
  data: Uint8Array;
  /** Seconds. Only the frames of a file have one. */
  fileTime?: number;
}

export const pictureBytes = ({ width, height }: Size) => (width * height * 3) / 2;

export function blackFrame({ width, height }: Size): Picture {
  const data = new Uint8Array(pictureBytes({ width, height })).fill(128);
  data.fill(16, 0, width * height);
  return { width, height, data };
}

/** The largest even size within the limit that keeps the source's shape. Nothing is enlarged. */
export function fitSize(source: Size, limit: Size): Size {
  const scale = Math.min(1, limit.width / source.width, limit.height / source.height);
  const even = (length: number) => Math.max(2, Math.round((length * scale) / 2) * 2);
  return { width: even(source.width), height: even(source.height) };
}
