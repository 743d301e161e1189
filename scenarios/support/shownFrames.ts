import type { Page } from "playwright-core";
import { NUMBER_CELLS, readFrameNumber } from "../../local/engine/testPicture";
import { COPY_MARKS } from "../../local/mediaServer/markedCopy";
import { watermarkSizes } from "../../web/overlays/watermark/paintWatermark";
import { until } from "./expect";

/** When a page showed which numbered frame, on the machine's clock. */
export async function shownPictures(
  page: Pick<Page, "evaluate">,
  count: number,
  withinMs = 30_000,
): Promise<Map<number, number>> {
  const shown = await page.evaluate(
    async ([places, count, withinMs]) => {
      const canvas = new OffscreenCanvas(640, 360);
      const context = canvas.getContext("2d", { willReadFrequently: true });
      const pictures: { at: number; lumas: number[] }[] = [];
      const end = performance.now() + withinMs;
      const nextFrame = () => {
        // The page takes another element when it connects anew; the old one calls nobody back.
        const video = document.querySelector("video");
        return new Promise<{ video: HTMLVideoElement; at: number } | undefined>((resolve) => {
          video?.requestVideoFrameCallback((_now, { expectedDisplayTime: at }) => resolve({ video, at }));
          setTimeout(resolve, 1000);
        });
      };
      let coming = nextFrame();
      while (pictures.length < count && performance.now() < end) {
        const frame = await coming;
        // Reading a picture takes so long that the next frame would pass unseen.
        coming = nextFrame();
        if (!frame) continue;
        const { video, at } = frame;
        context?.drawImage(video, 0, 0, canvas.width, canvas.height);
        const lumas = places.map(
          ([x, y]) => context?.getImageData(x * canvas.width, y * canvas.height, 1, 1).data[1] ?? 0,
        );
        pictures.push({ at: performance.timeOrigin + at, lumas });
      }
      return pictures;
    },
    [NUMBER_CELLS, count, withinMs] as const,
  );
  return new Map(
    shown.map(({ at, lumas }) => {
      const rest = lumas.values();
      return [readFrameNumber(() => rest.next().value ?? 0), at];
    }),
  );
}

/** More than a player still holds of a live stream that has stopped. */
const MOVING_FRAMES = 15;

/**
 * Runs in the page. Returns how many frames its video has shown; nothing while a person would see none of them,
 * because the video is black, transparent, or under a notice or another video.
 */
function countSeenFrames(): number | undefined {
  const video = document.querySelector("video");
  if (!video?.checkVisibility({ opacityProperty: true, visibilityProperty: true })) return undefined;
  const { left, top, width, height } = video.getBoundingClientRect();
  const layers = document.elementsFromPoint(left + width / 2, top + height / 2);
  const isUnderVideo = (layers.find((layer) => layer instanceof HTMLVideoElement) ?? video) !== video;
  const notices = [...document.querySelectorAll("[role=status], [role=alert], .z-notice")];
  if (isUnderVideo || notices.some(({ clientHeight }) => clientHeight > height / 2)) return undefined;
  const context = new OffscreenCanvas(32, 18).getContext("2d");
  context?.drawImage(video, 0, 0, 32, 18);
  const isBlack = !context?.getImageData(0, 0, 32, 18).data.some((level, at) => at % 4 < 3 && level > 40);
  // Of protected video, the page itself gets only black.
  return isBlack && !video.mediaKeys ? undefined : video.getVideoPlaybackQuality().totalVideoFrames;
}

/** Waits until the page's viewer has seen so many more frames, however long it takes for each. */
export async function seesMovingVideo(page: Pick<Page, "evaluate">): Promise<void> {
  let first: number | undefined;
  await until(
    "the viewer sees the video move",
    async () => {
      const count = await page.evaluate(countSeenFrames);
      // Another element counts anew.
      if (first === undefined || count === undefined || count < first) first = count;
      return count !== undefined && first !== undefined && count > first + MOVING_FRAMES;
    },
    { everyMs: 250 },
  );
}

const INTERRUPTION_MS = 2_000;

/** Collects from now on how long the page's video stood still each time. Returns the function that ends it. */
export async function watchInterruptions(page: Page): Promise<() => Promise<number[]>> {
  const watch = await page.evaluateHandle((least) => {
    const interruptions: number[] = [];
    let count = 0;
    let movedAt = performance.now();
    const timer = setInterval(() => {
      const now = document.querySelector("video")?.getVideoPlaybackQuality().totalVideoFrames ?? 0;
      if (now > count) {
        const stood = performance.now() - movedAt;
        if (stood > least) interruptions.push(stood);
        movedAt = performance.now();
      }
      // Another element counts anew.
      count = now;
    }, 50);
    return { interruptions, end: () => clearInterval(timer) };
  }, INTERRUPTION_MS);
  return () =>
    watch.evaluate(({ interruptions, end }) => {
      end();
      return interruptions;
    });
}

interface Names {
  own: string;
  /** One that the picture must not carry. Some of its letters may cover those of the other. */
  other: string;
}

/** Whether a live picture carries the viewer's name where their own page writes it. */
export async function isMarked(page: Page, names: Names, selector = "video"): Promise<boolean> {
  const picture = await takePicture(page, selector);
  const { fontSize, margin } = watermarkSizes(picture.height, { fontSize: 12, margin: 20 });
  return isLegible(picture, names, { fontSize, left: margin, baseline: margin });
}

/** The same for a buffered share: there the media server writes the name, at several places of any content. */
export async function isCopyMarked(page: Page, names: Names): Promise<boolean> {
  const picture = await takePicture(page);
  const { width, height } = picture;
  const fontSize = height * COPY_MARKS.fontSize;
  for (const [x, y] of COPY_MARKS.positions) {
    if (await isLegible(picture, names, { fontSize, left: width * x, top: height * y })) return true;
  }
  return false;
}

type Picture = Awaited<ReturnType<typeof takePicture>>;

/** One frame with its own size: the next one of a live video can have another. */
async function takePicture(page: Page, selector = "video") {
  const canvas = await page.locator(selector).evaluateHandle((element: HTMLVideoElement) => {
    const frame = new VideoFrame(element, { timestamp: 0 });
    const canvas = new OffscreenCanvas(frame.displayWidth, frame.displayHeight);
    canvas.getContext("2d")?.drawImage(frame, 0, 0);
    frame.close();
    return canvas;
  });
  return { canvas, ...(await canvas.evaluate(({ width, height }) => ({ width, height }))) };
}

type Place = { fontSize: number; left: number } & ({ baseline: number } | { top: number });

/** A name that is there is 35 or more brighter than the picture beside it; one that isn't, 15 at most. */
const LEGIBLE_INK = 25;

async function isLegible(picture: Picture, names: Names, place: Place): Promise<boolean> {
  const own = await readInk(picture, names.own, place);
  const other = await readInk(picture, names.other, place);
  return own > Math.max(LEGIBLE_INK, 1.5 * other);
}

/** How much brighter the picture is where the letters of this name would stand than beside them. */
function readInk({ canvas }: Picture, name: string, place: Place): Promise<number> {
  return canvas.evaluate(
    (picture, { name, fontSize, left, ...place }) => {
      const width = fontSize * name.length;
      const draw = (paint: (context: OffscreenCanvasRenderingContext2D) => void) => {
        const context = new OffscreenCanvas(width, fontSize).getContext("2d");
        if (!context) throw new Error("no canvas");
        paint(context);
        return context.getImageData(0, 0, width, fontSize).data;
      };
      let ascent = 0;
      const letters = draw((context) => {
        context.font = `${fontSize}px sans-serif`;
        ascent = context.measureText(name).actualBoundingBoxAscent;
        context.fillText(name, 0, fontSize);
      });
      const baseline = "top" in place ? place.top + ascent : place.baseline;
      const pixels = draw((context) => context.drawImage(picture, -left, fontSize - baseline));
      const sums = { ink: 0, inked: 0, paper: 0, blank: 0 };
      for (let i = 0; i < letters.length; i += 4) {
        const luma = pixels[i] ?? 0;
        if ((letters[i + 3] ?? 0) > 200) Object.assign(sums, { ink: sums.ink + luma, inked: sums.inked + 1 });
        if (letters[i + 3] === 0) Object.assign(sums, { paper: sums.paper + luma, blank: sums.blank + 1 });
      }
      return sums.ink / sums.inked - sums.paper / sums.blank;
    },
    { name, ...place },
  );
}
