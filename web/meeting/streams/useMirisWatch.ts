import { useEffect, useRef } from "react";
import type { StreamEntry, WatchAnswer } from "../../realtime/events/streams";
import { STAGE_OF } from "../../stores/stageOf";
import { onRoomEvent } from "./roomEvents";

/**
 * Registers the participant as a viewer of each 3D scene: it needs no media connection of ours, by which the service could
 * count them.
 */
export function useMirisWatch(
  streams: readonly StreamEntry[],
  watchStream: (roomId: string, displayName?: string) => Promise<WatchAnswer>,
  displayName?: string,
): void {
  const asked = useRef(new Set<string>());
  useEffect(() => {
    const rooms = asked.current;
    const scenes = streams.filter(({ streamType }) => STAGE_OF[streamType] === "scene");
    for (const roomId of rooms) if (!scenes.some((scene) => scene.roomId === roomId)) rooms.delete(roomId);
    const watchScenes = () => {
      for (const { roomId } of scenes) {
        if (rooms.has(roomId)) continue;
        rooms.add(roomId);
        watchStream(roomId, displayName).catch((error: unknown) => {
          console.warn(`[useMirisWatch] watch-stream failed for ${roomId}:`, error);
          rooms.delete(roomId);
        });
      }
    };
    watchScenes();
    const mounted = new AbortController();
    onRoomEvent("channel-restored", mounted.signal, () => {
      rooms.clear();
      watchScenes();
    });
    // The next presentation can get the same room before this page has rendered without it.
    onRoomEvent("janus-room-liveness", mounted.signal, ({ closedRoomId }) => {
      if (closedRoomId) rooms.delete(closedRoomId);
    });
    return () => mounted.abort();
  }, [streams, watchStream, displayName]);
}
