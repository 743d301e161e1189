import { dataUrlToBlob, drawScaled, encodeJpegWithinLimit } from "../../overlays/drawing/annotationImages";

const MAX_ATTACHMENT_SIDE = 1600;
const ATTACHMENT_PASSES = 3;
const SMALLER = 0.6;

/** Null when it is no image, or can't even be read. */
async function decodeImage(read: () => Blob): Promise<ImageBitmap | null> {
  try {
    return await createImageBitmap(read());
  } catch {
    return null;
  }
}

/** The frame of a drawing, as review tools take it. */
export async function dataUrlToPngBlob(dataUrl: string): Promise<Blob | null> {
  const image = await decodeImage(() => dataUrlToBlob(dataUrl));
  const canvas = image && drawScaled(image, image);
  image?.close();
  return canvas && new Promise((resolve) => canvas.toBlob(resolve, "image/png"));
}

/** A comment's image, small enough for the event channel. */
export async function attachmentToJpegDataUrl(bytes: ArrayBuffer): Promise<string | null> {
  const image = await decodeImage(() => new Blob([bytes]));
  if (!image) return null;
  try {
    let scale = Math.min(1, MAX_ATTACHMENT_SIDE / Math.max(image.width, image.height));
    for (let pass = 0; pass < ATTACHMENT_PASSES; pass++, scale *= SMALLER) {
      const canvas = drawScaled(image, image, scale, "white");
      const dataUrl = canvas && encodeJpegWithinLimit(canvas);
      if (dataUrl) return dataUrl;
    }
    return null;
  } finally {
    image.close();
  }
}
