import { useState } from "react";
import { toast } from "../../ui/toast";

const SILENCE_MS = 5000;
const VISIBLE_MS = 4000;

/** A presenter who starts and stops in quick succession is announced once. */
export function createStreamToasts() {
  const shownAt = new Map<string, number>();

  const showOnce = (event: string, roomId: string, userId: string, title: string, body: string) => {
    const key = `${event}:${roomId}:${userId}`;
    const now = performance.now();
    for (const [shown, at] of shownAt) if (now - at >= SILENCE_MS) shownAt.delete(shown);
    if (shownAt.has(key)) return;
    shownAt.set(key, now);
    // The latest event wins: "Stopped" would be wrong beside a new stream.
    toast.info(title, body, { autoClose: VISIBLE_MS, group: `stream:${userId}` });
  };

  return {
    showStreamStartedToast: (roomId: string, userId: string, userName: string) =>
      showOnce("started", roomId, userId, "Stream Started", `${userName} started presenting`),
    showStreamStoppedToast: (roomId: string, userId: string, userName: string, isLost = false) =>
      showOnce(
        "stopped",
        roomId,
        userId,
        "Stream Stopped",
        `${userName} stopped streaming${isLost ? ": the connection was lost. Please wait." : ""}`,
      ),
  };
}

/** For a component that announces streams itself. @public */
export const useStreamToasts = () => useState(createStreamToasts)[0];
