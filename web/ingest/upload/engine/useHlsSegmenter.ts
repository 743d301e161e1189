import { useEffect, useRef, useState } from "react";
import { sharedStore } from "../../../stores/sharedStore";
import { HlsSegmenter, type HlsSegmenterEvents } from "./HlsSegmenter";
import { currentProgressiveSessionAtom, SegmentState } from "./progressiveSession";

/** An upload engine for the life of the component. The functions are stable. */
export function useHlsSegmenter(events: HlsSegmenterEvents) {
  const latest = useRef(events);
  useEffect(() => {
    latest.current = events;
  });
  const [{ segmenter, ...engine }] = useState(() => createEngine(() => latest.current));
  useEffect(() => () => segmenter.abortRun(), [segmenter]);
  return { ...engine, isProcessing: segmenter.isRunning };
}

function createEngine(events: () => HlsSegmenterEvents) {
  const segmenter = new HlsSegmenter({
    onSegmentReady: (index, blob) => events().onSegmentReady?.(index, blob),
    onPlaybackReady: () => events().onPlaybackReady(),
    onError: (error, confirmedSegments) => events().onError(error, confirmedSegments),
  });
  return {
    segmenter,
    check: segmenter.check.bind(segmenter),
    startSegmentation: segmenter.startSegmentation.bind(segmenter),
    handleSeek: segmenter.handleSeek.bind(segmenter),
    abortRun: segmenter.abortRun.bind(segmenter),
    discard: segmenter.discard.bind(segmenter),
    stopSegmentation: segmenter.stopSegmentation.bind(segmenter),
    /** How far the current session is; `progress` is a percentage. */
    getState() {
      const segments = sharedStore.get(currentProgressiveSessionAtom)?.segments ?? [];
      const stored = segments.filter(({ state }) => state === SegmentState.Uploaded).length;
      return {
        isProcessing: segmenter.isRunning,
        currentSegmentIndex: stored,
        totalSegments: segments.length,
        progress: stored && (stored / segments.length) * 100,
      };
    },
  };
}
