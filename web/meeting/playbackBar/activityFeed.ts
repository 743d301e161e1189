import { useEffect } from "react";
import type * as z from "zod/mini";
import { playbackEvents } from "../../realtime/events/playback";
import { hear } from "../../realtime/hear";
import { activeRoomIdAtom, pinnedRoomAtom, pinnedRoomIdAtom } from "../../stores/meetingRoomState";
import { atom, sharedStore, useAtomValue } from "../../stores/sharedStore";
import { publishersAtom, viewersAtom } from "../participants/participantsState";
import { streamsAtom } from "../streams/streamsState";

const MAX_ITEMS = 20;
/** As long as the pill's animation. */
const ITEM_LIFE_MS = 5000;
const REPEAT_WINDOW_MS = 3000;

export const PlaybackActivityAction = {
  PAUSE: "pause",
  PLAY: "play",
  FORWARD: "forward",
  BACKWARD: "backward",
  LOOP: "loop",
  SEEK: "seek",
  PIN: "pin",
} as const;
export type PlaybackActivityAction = (typeof PlaybackActivityAction)[keyof typeof PlaybackActivityAction];

/** Those that the service tells of. */
const { PIN, ...SENT_ACTIONS } = PlaybackActivityAction;
const ROOM_ACTIONS = Object.values(SENT_ACTIONS);

export interface PlaybackActivityItem {
  id: string;
  action: PlaybackActivityAction;
  actorId: string;
  actorName: string;
}

type Actor = Pick<PlaybackActivityItem, "actorId" | "actorName">;
type Activity = z.output<(typeof playbackEvents.toPage)["playback-activity"]>;

/** Oldest first. */
export const playbackActivityItemsAtom = atom<readonly PlaybackActivityItem[]>([]);

/** Keeps the list of what people just did to the playback. Returns the function that stops and empties it. */
export function followPlaybackActivity(): () => void {
  const timers = new Set<ReturnType<typeof setTimeout>>();
  const recent = new Set<string>();
  /** Rooms whose film has just changed. The presenter's page then switches the loop on again. */
  const changed = new Set<string>();
  const after = (delayMs: number, task: () => void) => {
    const timer = setTimeout(() => {
      timers.delete(timer);
      task();
    }, delayMs);
    timers.add(timer);
  };

  function add(action: PlaybackActivityAction, actor: Actor) {
    const item = { id: crypto.randomUUID(), action, ...actor };
    sharedStore.set(playbackActivityItemsAtom, (items) => [...items, item].slice(-MAX_ITEMS));
    after(ITEM_LIFE_MS, () =>
      sharedStore.set(playbackActivityItemsAtom, (items) => items.filter((other) => other !== item)),
    );
  }

  const stopActivity = hear(playbackEvents, {
    "playback-activity"(activity) {
      const action = ROOM_ACTIONS.find((known) => known === activity.action);
      const actor = actorOf(activity);
      if (!action || !actor || activity.roomId !== sharedStore.get(activeRoomIdAtom)) return;
      if (action === PlaybackActivityAction.LOOP && changed.has(activity.roomId)) return;
      const key = [actor.actorId, activity.roomId, action, (activity.position ?? 0).toFixed(1)].join(":");
      if (recent.has(key)) return;
      recent.add(key);
      after(REPEAT_WINDOW_MS, () => recent.delete(key));
      add(action, actor);
    },
    "dam-source-changed"({ roomId }) {
      changed.add(roomId);
      after(REPEAT_WINDOW_MS, () => changed.delete(roomId));
    },
  });
  const stopPins = sharedStore.sub(pinnedRoomIdAtom, () => {
    const room = sharedStore.get(pinnedRoomAtom);
    const owner = room && room.pinnedBy !== "auto" && ownerOf(room.roomId);
    if (owner) add(PIN, owner);
  });

  return () => {
    stopActivity();
    stopPins();
    for (const timer of timers) clearTimeout(timer);
    sharedStore.set(playbackActivityItemsAtom, []);
  };
}

/** What people have just done to the playback, oldest first. Mounted once. */
export function usePlaybackActivityFeed(): readonly PlaybackActivityItem[] {
  useEffect(followPlaybackActivity, []);
  return useAtomValue(playbackActivityItemsAtom);
}

function ownerOf(roomId: string): Actor | undefined {
  const stream = sharedStore.get(streamsAtom).find((one) => one.roomId === roomId);
  return stream && { actorId: stream.userId || roomId, actorName: stream.userName || "Someone" };
}

function actorOf({ roomId, actorUserId: actorId, actorUserName }: Activity): Actor | undefined {
  if (!actorId) return ownerOf(roomId);
  const participant =
    sharedStore.get(publishersAtom).get(actorId) ?? sharedStore.get(viewersAtom).get(actorId);
  const stream = sharedStore.get(streamsAtom).find(({ userId }) => userId === actorId);
  return { actorId, actorName: actorUserName || participant?.name || stream?.userName || "Someone" };
}
