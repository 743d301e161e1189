import { useEffect, useMemo } from "react";
import { combineEnds } from "../../lib/combineEnds";
import { DEFAULT_STROKE_WIDTH } from "../../overlays/drawing/paintAnnotations";
import { serverNow, useServerTimeSync } from "../../playback/sync/serverClock";
import { DrawingEvent, drawingEvents, type StrokeRecord } from "../../realtime/events/drawing";
import { playbackEvents } from "../../realtime/events/playback";
import { publisherEvents } from "../../realtime/events/publisher";
import { hear } from "../../realtime/hear";
import { connectedSocket } from "../../realtime/socket";
import { useMeetingIdentity } from "../session/useMeetingIdentity";
import { StrokeManager } from "./strokeManager";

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

  useEffect(() => {
    if (!videoRoomId) return;
    const isHere = (message: { streamId?: string }) => !message.streamId || message.streamId === videoRoomId;
    /** The service sends the living marks again when a video starts, those on the former source too. */
    let sourceSince = 0;
    const startSource = ({ roomId }: { roomId: string }) => {
      if (roomId !== videoRoomId) return;
      sourceSince = serverNow();
      strokes.clear();
    };
    return combineEnds(
      hear(drawingEvents, {
        // Also this person's own: they may draw and clear on another device. An echo replaces its stroke.
        "draw-stroke": (message) => {
          if (isHere(message)) strokes.addStroke(message.stroke);
        },
        "clear-all": (message) => {
          if (isHere(message)) strokes.clear();
        },
        "sync-strokes": (message) => {
          if (!isHere(message)) return;
          for (const stroke of message.strokes) if (stroke.createdAt > sourceSince) strokes.addStroke(stroke);
        },
      }),
      hear(publisherEvents, { "switch-source": startSource }),
      hear(playbackEvents, { "dam-source-changed": startSource }),
    );
  }, [videoRoomId, strokes]);

  return useMemo(() => {
    const origin = { roomId: meetingId, userId, streamId: videoRoomId ?? undefined };
    const openSocket = (what: string) => {
      const socket = connectedSocket();
      if (!socket) console.warn(`[DrawingWebSocket] Not connected, cannot send ${what}`);
      return socket;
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
  }, [meetingId, userId, videoRoomId, strokes]);
}
