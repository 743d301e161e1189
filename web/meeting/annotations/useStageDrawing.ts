import { useEffect, useMemo } from "react";
import { DRAWING_DEFAULTS } from "../../overlays/drawing/drawingDefaults";
import { serverNow, useServerTimeSync } from "../../playback/sync/serverClock";
import type { StrokeRecord } from "../../realtime/events/drawing";
import { useMeetingIdentity } from "../session/useMeetingIdentity";
import { StrokeManager } from "./strokeManager";
import type { StrokeStyle } from "./useDrawingControls";
import { useDrawingWebSocket } from "./useDrawingWebSocket";

export type StrokeDraft = Pick<StrokeRecord, "color" | "points" | "kind" | "text" | "fontSize">;

interface StageDrawingOptions extends Partial<StrokeStyle> {
  /** The meeting. */
  roomId: string;
  /** The watched presentation's. */
  videoRoomId: string | null;
  enableDrawing: boolean;
}

/**
 * The marks on the watched presentation, shared with its other viewers. They are kept apart from the overlay,
 * so that those which arrive before the first frame are there with it.
 */
export function useStageDrawing({
  roomId,
  videoRoomId,
  enableDrawing: drawingEnabled,
  strokeColor = DRAWING_DEFAULTS.defaultColor,
  strokeWidth = DRAWING_DEFAULTS.defaultWidth,
  strokeTTL = DRAWING_DEFAULTS.defaultTTL,
}: StageDrawingOptions) {
  const { userId = "" } = useMeetingIdentity();
  // A mark lives for seconds: a viewer whose own clock is ahead would never see one.
  useServerTimeSync();
  // biome-ignore lint/correctness/useExhaustiveDependencies: each presentation has its own marks
  const strokes = useMemo(
    () => new StrokeManager(DRAWING_DEFAULTS.maxStrokes, { now: serverNow }),
    [videoRoomId],
  );
  useEffect(() => () => strokes.destroy(), [strokes]);
  const streamId = videoRoomId ?? undefined;
  const { sendStroke, sendClearAll } = useDrawingWebSocket({
    roomId,
    userId,
    streamId,
    onStrokeReceived: (stroke) => strokes.addStroke(stroke),
    onClearAll: () => strokes.clear(),
  });

  const handlers = useMemo(
    () => ({
      handleStrokeComplete(draft: StrokeDraft): StrokeRecord {
        const stroke = {
          ...draft,
          id: crypto.randomUUID(),
          userId,
          roomId,
          streamId,
          width: strokeWidth,
          ttl: strokeTTL,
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
    [roomId, userId, streamId, strokes, strokeWidth, strokeTTL, sendStroke, sendClearAll],
  );
  return { ...handlers, strokes, strokeColor, strokeWidth, strokeTTL, drawingEnabled };
}
