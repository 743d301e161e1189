import { type RefObject, useLayoutEffect, useState } from "react";

/** Pixels from the container's top left corner. */
export interface PictureRect {
  x: number;
  y: number;
  width: number;
  height: number;
}

type Placed = Pick<Element, "getBoundingClientRect">;

/** Where a video that keeps its aspect ratio really draws: without the bars beside or above the video. */
export function computeVideoContentRect(
  video: Placed & Pick<HTMLVideoElement, "videoWidth" | "videoHeight">,
  container: Placed,
): PictureRect {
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

/** Null until both elements are there. */
export function useVideoContentRect(
  videoRef: RefObject<HTMLVideoElement | null>,
  containerRef: RefObject<HTMLElement | null>,
): PictureRect | null {
  const [rect, setRect] = useState<PictureRect | null>(null);

  useLayoutEffect(() => {
    const video = videoRef.current;
    const container = containerRef.current;
    if (!video || !container) return;
    const measure = () => setRect(computeVideoContentRect(video, container));
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(video);
    observer.observe(container);
    const ending = new AbortController();
    // A source of another shape changes the video, but not the element.
    for (const event of ["loadedmetadata", "resize"]) {
      video.addEventListener(event, measure, { signal: ending.signal });
    }
    return () => {
      observer.disconnect();
      ending.abort();
    };
  }, [videoRef, containerRef]);

  return rect;
}
