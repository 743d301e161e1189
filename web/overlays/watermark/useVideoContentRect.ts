import { type RefObject, useLayoutEffect, useState } from "react";

/** Pixels from the container's top left corner. */
export interface PictureRect {
  x: number;
  y: number;
  width: number;
  height: number;
}

type Placed = Pick<Element, "getBoundingClientRect">;
type Video = Placed & Pick<HTMLVideoElement, "videoWidth" | "videoHeight">;

const NO_VIDEO: Video = { videoWidth: 0, videoHeight: 0, getBoundingClientRect: () => new DOMRect() };

/** Where a video that keeps its aspect ratio really draws: without the bars beside or above the video. */
export function computeVideoContentRect(video: Video, container: Placed): PictureRect {
  const outer = container.getBoundingClientRect();
  if (!video.videoWidth || !video.videoHeight) {
    return { x: 0, y: 0, width: outer.width, height: outer.height };
  }
  const element = video.getBoundingClientRect();
  const scale = Math.min(element.width / video.videoWidth, element.height / video.videoHeight);
  const width = video.videoWidth * scale;
  const height = video.videoHeight * scale;
  return {
    x: element.left - outer.left + (element.width - width) / 2,
    y: element.top - outer.top + (element.height - height) / 2,
    width,
    height,
  };
}

/** Null until both elements are there. Without a `videoRef` the picture fills the container. */
export function useVideoContentRect(
  videoRef: RefObject<HTMLVideoElement | null> | null,
  containerRef: RefObject<HTMLElement | null>,
): PictureRect | null {
  const [rect, setRect] = useState<PictureRect | null>(null);

  useLayoutEffect(() => {
    const video = videoRef?.current;
    const container = containerRef.current;
    if (!container || (videoRef && !video)) return;
    const measure = () => setRect(computeVideoContentRect(video ?? NO_VIDEO, container));
    measure();
    const observer = new ResizeObserver(measure);
    if (video) observer.observe(video);
    observer.observe(container);
    const ending = new AbortController();
    // A source of another shape changes the video, but not the element.
    for (const event of ["loadedmetadata", "resize"]) {
      video?.addEventListener(event, measure, { signal: ending.signal });
    }
    return () => {
      observer.disconnect();
      ending.abort();
    };
  }, [videoRef, containerRef]);

  return rect;
}
