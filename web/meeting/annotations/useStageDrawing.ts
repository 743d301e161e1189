import { useEffect, useMemo } from "react";
import { serverNow, useServerTimeSync } from "../../playback/sync/serverClock";
import type { StrokeRecord } from "../../realtime/events/drawing";
import { useMeetingIdentity } from "../session/useMeetingIdentity";
import { StrokeManager } from "./strokeManager";
import { useDrawingWebSocket } from "./useDrawingWebSocket";

const TOOLBAR_STROKE_WIDTH = 0.005;
const TOOLBAR_STROKE_TTL_MS = 10_000;

export type StrokeDraft = Pick<StrokeRecord, "color" | "points" | "kind" | "text" | "fontSize">;

/**
 * The marks on the watched presentation, shared with its other viewers. They are kept apart from the overlay,
 * so that those which arrive before the first frame are there with it.
 */
export function useStageDrawing(meetingId: string, videoRoomId: string | null) {
  const { userId = "" } = useMeetingIdentity();
  // A mark lives for seconds: a viewer whose own clock is ahead would never see one.
  useServerTimeSync();
  // biome-ignore lint/correctness/useExhaustiveDependencies: each presentation has its own marks
  const strokes = useMemo(() => new StrokeManager(serverNow), [videoRoomId]);
  useEffect(() => () => strokes.clear(), [strokes]);
  const streamId = videoRoomId ?? undefined;
  const { sendStroke, sendClearAll } = useDrawingWebSocket(strokes, { roomId: meetingId, userId, streamId });

  return useMemo(
    () => ({
      strokes,
      handleStrokeComplete(draft: StrokeDraft): StrokeRecord {
        const stroke = {
          ...draft,
          id: crypto.randomUUID(),
          userId,
          roomId: meetingId,
          streamId,
          width: TOOLBAR_STROKE_WIDTH,
          ttl: TOOLBAR_STROKE_TTL_MS,
          createdAt: serverNow(),
        };
        strokes.addStroke(stroke);
        sendStroke(stroke);
        return stroke;
      },
      handleClearAll(): void {
        strokes.clear();
        sendClearAll();
      },
    }),
    [meetingId, userId, streamId, strokes, sendStroke, sendClearAll],
  );
}
