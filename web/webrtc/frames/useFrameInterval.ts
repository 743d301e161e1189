import { type RefObject, useCallback, useEffect, useRef } from "react";

export const FRAME_INTERVAL_BOUNDS = {
  minSeconds: 1 / 240,
  maxSeconds: 1 / 4,
  kept: 60,
  defaultSeconds: 1 / 30,
} as const;

/** How long one frame of the video lasts: the shortest time between two presented ones. */
export function useFrameInterval({
  videoRef,
  videoReady,
}: {
  videoRef: RefObject<HTMLVideoElement | null>;
  videoReady: boolean;
}): { getFrameIntervalSeconds: () => number } {
  const measured = useRef<number | null>(null);

  // biome-ignore lint/correctness/useExhaustiveDependencies: a ready video can be another element in the same ref
  useEffect(() => {
    const video = videoRef.current;
    if (!video?.requestVideoFrameCallback) return;
    const listening = new AbortController();
    const intervals: number[] = [];
    let last: number | null = null;
    const forget = () => {
      last = null;
    };
    const look = (_now: number, { mediaTime }: VideoFrameCallbackMetadata) => {
      // A seek by less than a frame would pass for the length of one.
      const plays = !video.paused && !video.seeking && Number.isFinite(mediaTime);
      const interval = last === null || !plays ? 0 : mediaTime - last;
      if (interval >= FRAME_INTERVAL_BOUNDS.minSeconds && interval <= FRAME_INTERVAL_BOUNDS.maxSeconds) {
        intervals.push(interval);
        if (intervals.length > FRAME_INTERVAL_BOUNDS.kept) intervals.shift();
        measured.current = Math.min(...intervals);
      }
      last = plays ? mediaTime : null;
      request = video.requestVideoFrameCallback(look);
    };
    let request = video.requestVideoFrameCallback(look);
    video.addEventListener("seeking", forget, { signal: listening.signal });
    video.addEventListener("pause", forget, { signal: listening.signal });
    return () => {
      listening.abort();
      video.cancelVideoFrameCallback(request);
      measured.current = null;
    };
  }, [videoRef, videoReady]);

  const getFrameIntervalSeconds = useCallback(() => {
    const rate = Number(videoRef.current?.dataset.frameRate);
    if (Number.isFinite(rate) && rate > 0) return 1 / rate;
    return measured.current ?? FRAME_INTERVAL_BOUNDS.defaultSeconds;
  }, [videoRef]);
  return { getFrameIntervalSeconds };
}
