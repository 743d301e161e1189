import { useEffect, useMemo } from "react";
import { DEFAULT_STROKE_WIDTH } from "../../overlays/drawing/paintAnnotations";
import { serverNow, useServerTimeSync } from "../../playback/sync/serverClock";
import { DrawingEvent, drawingEvents, type StrokeRecord } from "../../realtime/events/drawing";
import { onEvents } from "../../realtime/onEvents";
import { useCurrentSocket } from "../../realtime/useCurrentSocket";
import { useMeetingIdentity } from "../session/useMeetingIdentity";
import { StrokeManager } from "./strokeManager";

const TOOLBAR_STROKE_TTL_MS = 10_000;

export type StrokeDraft = Pick<StrokeRecord, "color" | "points" | "kind" | "text" | "fontSize">;

/**
 * The marks on the watched presentation, shared with its other viewers. They are kept apart from the overlay,
 * so that those which arrive before the first frame are there with it.
 */
export function useStageDrawing(meetingId: string, streamId: string | null) {
  const socket = useCurrentSocket();
  const { userId = "" } = useMeetingIdentity();
  // A mark lives for seconds: a viewer whose own clock is ahead would never see one.
  useServerTimeSync();
  // biome-ignore lint/correctness/useExhaustiveDependencies: each presentation has its own marks
  const strokes = useMemo(() => new StrokeManager(serverNow), [streamId]);
  useEffect(() => () => strokes.clear(), [strokes]);

  useEffect(() => {
    if (!socket || !streamId) return;
    const isHere = (message: { streamId?: string }) => !message.streamId || message.streamId === streamId;
    return onEvents(socket, drawingEvents.toPage, {
      "draw-stroke": (message) => {
        if (isHere(message) && message.userId !== userId) strokes.addStroke(message.stroke);
      },
      "clear-all": (message) => {
        if (isHere(message) && message.initiatorId !== userId) strokes.clear();
      },
      "sync-strokes": (message) => {
        if (isHere(message)) for (const stroke of message.strokes) strokes.addStroke(stroke);
      },
    });
  }, [socket, streamId, userId, strokes]);

  return useMemo(() => {
    const origin = { roomId: meetingId, userId, streamId: streamId ?? undefined };
    const openSocket = (what: string) => {
      if (socket?.connected) return socket;
      console.warn(`[DrawingWebSocket] Not connected, cannot send ${what}`);
    };
    const envelope = <Type extends string>(type: Type) => ({ type, ...origin, timestamp: Date.now() });
    return {
      strokes,
      handleStrokeComplete(draft: StrokeDraft): StrokeRecord {
        const stroke = {
          ...draft,
          ...origin,
          id: crypto.randomUUID(),
          width: DEFAULT_STROKE_WIDTH,
          ttl: TOOLBAR_STROKE_TTL_MS,
          createdAt: serverNow(),
        };
        strokes.addStroke(stroke);
        openSocket("stroke")?.emit(DrawingEvent.STROKE_COMPLETE, {
          ...envelope(DrawingEvent.STROKE_COMPLETE),
          stroke,
        });
        return stroke;
      },
      handleClearAll(): void {
        strokes.clear();
        openSocket("clear all")?.emit(DrawingEvent.CLEAR_ALL, {
          ...envelope(DrawingEvent.CLEAR_ALL),
          initiatorId: userId,
        });
      },
    };
  }, [socket, meetingId, userId, streamId, strokes]);
}
