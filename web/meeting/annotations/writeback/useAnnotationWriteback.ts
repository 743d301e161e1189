import { type RefObject, useEffect, useMemo, useRef } from "react";
import type { Annotation } from "../../../overlays/drawing/paintAnnotations";
import { AnnotationWritebackEvent, annotationEvents } from "../../../realtime/events/annotations";
import type { StrokeRecord } from "../../../realtime/events/drawing";
import { onEvents } from "../../../realtime/onEvents";
import { getSocket } from "../../../realtime/socket";
import { useCurrentSocket } from "../../../realtime/useCurrentSocket";
import { ANNOTATION_PROVIDER_NAMES } from "../../../stores/vocabulary";
import { toast } from "../../../ui/toast";
import { type AnnotatedVideo, AnnotationCollector } from "./annotationCollector";

// The service may deliver a result twice.
const SAVED = { group: "annotation-saved" };
const NOT_SAVED = { group: "annotation-not-saved" };

interface AnnotationWritebackOptions extends Omit<AnnotatedVideo, "streamId" | "element"> {
  /** Null unless a buffered file is watched. */
  fileRoomId: string | null;
  /** The file that the room shows. */
  assetId: string | undefined;
  videoRef: RefObject<HTMLVideoElement | null>;
}

/** Sends what this viewer draws on a file to the presenter's review tool, and tells them how it went. */
export function useAnnotationWriteback(options: AnnotationWritebackOptions) {
  const { fileRoomId, assetId, videoRef, ...video } = options;
  const socket = useCurrentSocket();
  const latest = useRef(video);
  latest.current = video;

  const collector = useMemo(
    () =>
      fileRoomId === null
        ? null
        : new AnnotationCollector(
            {
              streamId: fileRoomId,
              element: () => videoRef.current,
              getMediaTimeSec: () => latest.current.getMediaTimeSec(),
              get isCaptureBlocked() {
                return latest.current.isCaptureBlocked;
              },
              get isSaved() {
                return latest.current.isSaved;
              },
            },
            getSocket,
          ),
    [fileRoomId, videoRef],
  );
  // In this order: the next room's file isn't the next file of this one.
  useEffect(() => () => collector?.leave(), [collector]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the same room may show one file after the other.
  useEffect(() => () => collector?.finishFile(), [collector, assetId]);

  useEffect(() => {
    if (!socket) return;
    return onEvents(socket, annotationEvents.toPage, {
      [AnnotationWritebackEvent.RESULT]: ({ provider, ok, error }) => {
        const name = provider ? ANNOTATION_PROVIDER_NAMES[provider] : "the source";
        if (ok) toast.info(`Annotation saved to ${name}`, SAVED);
        else toast.error(`Annotation not saved to ${name}`, error ?? undefined, NOT_SAVED);
      },
    });
  }, [socket]);

  return useMemo(
    () => ({
      onLocalStroke: (stroke: StrokeRecord) => collector?.add(stroke),
      keepInterrupted: (mark: Annotation) => collector?.addInterrupted(mark),
      holdCommit: (isHeld: boolean) => collector?.hold(isHeld),
      holdForLine: (isDrawing: boolean) => collector?.holdForLine(isDrawing),
      cancelPending: () => collector?.cancel(),
    }),
    [collector],
  );
}
