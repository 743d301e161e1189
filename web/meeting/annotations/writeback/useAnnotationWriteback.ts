import { type RefObject, useEffect, useMemo, useRef } from "react";
import type { Annotation } from "../../../overlays/drawing/paintAnnotations";
import type { StrokeRecord } from "../../../realtime/events/drawing";
import { type AnnotatedVideo, AnnotationCollector } from "./annotationCollector";

interface AnnotationWritebackOptions extends Omit<AnnotatedVideo, "streamId" | "element"> {
  /** Null unless a buffered file is watched. */
  fileRoomId: string | null;
  /** The file that the room shows. */
  assetId: string | undefined;
  videoRef: RefObject<HTMLVideoElement | null>;
}

/** Sends what this viewer draws on a file to the presenter's review tool. */
export function useAnnotationWriteback(options: AnnotationWritebackOptions) {
  const { fileRoomId, assetId, videoRef, ...video } = options;
  const latest = useRef(video);
  latest.current = video;

  const collector = useMemo(
    () =>
      fileRoomId === null
        ? null
        : new AnnotationCollector({
            streamId: fileRoomId,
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
    [fileRoomId, videoRef],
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
