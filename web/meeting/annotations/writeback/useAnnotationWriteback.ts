import { type RefObject, useEffect, useMemo, useRef } from "react";
import type { Annotation } from "../../../overlays/drawing/paintAnnotations";
import type { StrokeRecord } from "../../../realtime/events/drawing";
import { type AnnotatedVideo, AnnotationCollector } from "./annotationCollector";

interface AnnotationWritebackOptions extends Omit<AnnotatedVideo, "streamId" | "element"> {
  videoRoomId: string;
  /** A buffered file is watched. */
  isDAM: boolean;
  /** The file that the room shows. */
  assetId: string | undefined;
  videoRef: RefObject<HTMLVideoElement | null>;
}

/** Sends what this viewer draws on a file to the presenter's review tool. */
export function useAnnotationWriteback(options: AnnotationWritebackOptions) {
  const { videoRoomId, isDAM, assetId, videoRef, ...video } = options;
  const latest = useRef(video);
  latest.current = video;

  const collector = useMemo(
    () =>
      !isDAM
        ? null
        : new AnnotationCollector({
            streamId: videoRoomId,
            element: () => videoRef.current,
            getMediaTimeSec: () => latest.current.getMediaTimeSec(),
            get isCaptureBlocked() {
              return latest.current.isCaptureBlocked;
            },
            get isSaved() {
              return latest.current.isSaved;
            },
            get isDrawing() {
              return latest.current.isDrawing;
            },
          }),
    [isDAM, videoRoomId, videoRef],
  );
  // biome-ignore lint/correctness/useExhaustiveDependencies: the same room may show one file after the other.
  useEffect(() => () => collector?.finishFile(), [collector, assetId]);

  return useMemo(
    () => ({
      onLocalStroke: (stroke: StrokeRecord) => collector?.add(stroke),
      keepInterrupted: (mark: Annotation) => collector?.addInterrupted(mark) === true,
      holdCommit: (isHeld: boolean) => collector?.hold(isHeld),
      holdForLine: (isDrawing: boolean) => collector?.holdForLine(isDrawing),
      cancelPending: () => collector?.cancel(),
    }),
    [collector],
  );
}
