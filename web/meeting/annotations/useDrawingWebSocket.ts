import { useEffect, useEffectEvent, useMemo } from "react";
import { combineEnds } from "../../lib/combineEnds";
import { serverNow } from "../../playback/sync/serverClock";
import { DrawingEvent, drawingEvents, type StrokeRecord } from "../../realtime/events/drawing";
import { playbackEvents } from "../../realtime/events/playback";
import { publisherEvents } from "../../realtime/events/publisher";
import { hear } from "../../realtime/hear";
import { connectedSocket, useWebSocket } from "../../realtime/socket";

interface DrawingRoom {
  /** The meeting. */
  roomId: string;
  userId: string;
  /** The presentation's room. */
  streamId: string | undefined;
  onStrokeReceived(stroke: StrokeRecord): void;
  /** Without an initiator when the marks go with the source that they were drawn on. */
  onClearAll(initiatorId?: string): void;
}

/** Hears what is drawn on a presentation, and returns what tells its other viewers of this one's marks. */
export function useDrawingWebSocket({ roomId, userId, streamId, ...room }: DrawingRoom) {
  const { isConnected } = useWebSocket();
  const onStrokeReceived = useEffectEvent(room.onStrokeReceived);
  const onClearAll = useEffectEvent(room.onClearAll);
  useEffect(() => {
    if (!streamId) return;
    const isHere = (message: { streamId?: string }) => !message.streamId || message.streamId === streamId;
    /** The service sends the living marks again when a video starts, those on the former source too. */
    let sourceSince = 0;
    const startSource = (change: { roomId: string }) => {
      if (change.roomId !== streamId) return;
      sourceSince = serverNow();
      onClearAll();
    };
    return combineEnds(
      hear(drawingEvents, {
        // Also this person's own: they may draw and clear on another device. An echo replaces its stroke.
        "draw-stroke": (message) => {
          if (isHere(message)) onStrokeReceived(message.stroke);
        },
        "clear-all": (message) => {
          if (isHere(message)) onClearAll(message.initiatorId);
        },
        "sync-strokes": (message) => {
          if (!isHere(message)) return;
          for (const stroke of message.strokes) {
            if (stroke.createdAt > sourceSince) onStrokeReceived({ ...stroke, streamId });
          }
        },
      }),
      hear(publisherEvents, { "switch-source": startSource }),
      hear(playbackEvents, { "dam-source-changed": startSource }),
    );
  }, [streamId]);

  const senders = useMemo(() => {
    const envelope = <Type extends string>(type: Type) => ({
      type,
      roomId,
      userId,
      streamId,
      timestamp: Date.now(),
    });
    return {
      sendStroke(stroke: StrokeRecord): void {
        const message = { ...envelope(DrawingEvent.STROKE_COMPLETE), stroke };
        const socket = connectedSocket();
        if (socket) socket.emit(DrawingEvent.STROKE_COMPLETE, message);
        else console.warn("[DrawingWebSocket] Not connected, cannot send stroke");
      },
      sendClearAll(): void {
        const message = { ...envelope(DrawingEvent.CLEAR_ALL), initiatorId: userId };
        const socket = connectedSocket();
        if (socket) socket.emit(DrawingEvent.CLEAR_ALL, message);
        else console.warn("[DrawingWebSocket] Not connected, cannot send clear all");
      },
    };
  }, [roomId, userId, streamId]);
  return { ...senders, isConnected };
}
