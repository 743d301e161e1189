import {
  EMPTY_STAGE,
  type ListedRoom,
  type PinnedRoom,
  type ShownBecause,
  type StageRoom,
} from "../../stores/meetingRoomState";
import { NEW_NODE_MS } from "../../stores/serviceDelays";
import { NEXT_VIDEO_MS } from "./roomEvents";
import { omitKeys } from "./streamList";

/** By then a list has come from a node that knows the presentation again, or its presenter is back with the next one. */
export const RETURN_MS = NEW_NODE_MS + 3_000;
/** Listed again this soon after it was not found, it isn't new: stage and list would go in circles. */
const CIRCLE_MS = 30_000;

/** Why the list of presentations changed. */
export type ListCause =
  /** A full list has come. */
  | { type: "listed" }
  | { type: "started"; presenterId: string }
  /** The service ended it; or it can't be watched now, and may be listed again. */
  | { type: "ended" | "notFound"; roomId: string }
  /** This page took it off the list, and a late list must not bring it back to the stage. */
  | { type: "removed" }
  /** Another detail of a presentation. */
  | { type: "changed" }
  | { type: "meetingLeft" };

export type StageEvent =
  | (ListCause & { list: readonly ListedRoom[] })
  | { type: "pinned"; room: PinnedRoom | null }
  /** The viewer wants to see this room: by choice, or to follow the pin again. */
  | { type: "wanted"; roomId: string; why: "chosen" | "pinned" }
  | { type: "wishDropped" }
  /** The presenter shows something else next, or has stopped after all. Told before the list changes. */
  | { type: "goesOn" | "stopped"; presenterId: string }
  | { type: "givenUp"; roomId: string }
  /** It was reached after all, or the viewer asked for another try. */
  | { type: "reachable" }
  | { type: "channelLost" };

/** Decides which presentation the stage shows. `now` is of `performance.now()`. */
export function nextStage(stage: StageRoom, event: StageEvent, now: number): StageRoom {
  const settled = settle(afterEvent(stage, event, now), now, event.type === "notFound");
  return event.type === "removed" ? { ...settled, left: null } : settled;
}

const presenterIn = ({ list }: StageRoom, roomId: string) =>
  list.find((entry) => entry.roomId === roomId)?.presenterId;
const isListed = ({ list }: StageRoom, presenterId: string) =>
  list.some((entry) => entry.presenterId === presenterId);
const without = (presenters: readonly string[], presenterId: string | undefined) =>
  presenters.includes(presenterId ?? "") ? presenters.filter((id) => id !== presenterId) : presenters;
export const isGoingOn = ({ goingOn }: StageRoom, presenterId: string, now: number): boolean =>
  now < (goingOn[presenterId] ?? 0);
const unpinned = <Shown extends { why: ShownBecause }>(shown: Shown | null): Shown | null =>
  shown?.why === "pinned" ? { ...shown, why: "first" } : shown;

function afterEvent(stage: StageRoom, event: StageEvent, now: number): StageRoom {
  const { pin, dead, shown, left, goingOn } = stage;
  switch (event.type) {
    case "listed": {
      const listed = { ...stage, list: event.list };
      if (stage.isCurrent) return listed;
      const wasUnreachable = left !== null && dead.includes(left.presenterId);
      return { ...listed, isCurrent: true, dead: [], left: wasUnreachable ? { ...left, at: now } : left };
    }
    case "started":
      return {
        ...stage,
        list: event.list,
        dead: without(dead, event.presenterId),
        goingOn: omitKeys(goingOn, [event.presenterId]),
      };
    case "ended":
    case "notFound": {
      const isLastPinned = event.list.length === 0 && pin?.room.roomId === event.roomId;
      return { ...stage, list: event.list, pin: isLastPinned && event.type === "ended" ? null : pin };
    }
    case "removed":
    case "changed":
      return { ...stage, list: event.list };
    case "pinned": {
      const { room } = event;
      if (!room) return { ...stage, pin: null, shown: unpinned(shown), left: unpinned(left) };
      // Each connection brings the pin again, and each next room of its presenter.
      return { ...stage, pin: { room, presenterId: pin?.presenterId, isNew: true } };
    }
    case "wanted": {
      const presenterId = presenterIn(stage, event.roomId);
      if (presenterId === undefined) return stage;
      return {
        ...stage,
        shown: { presenterId, why: event.why },
        left: null,
        dead: without(dead, presenterId),
      };
    }
    case "wishDropped":
      return { ...stage, shown: null, left: null };
    case "goesOn":
      return { ...stage, goingOn: { ...goingOn, [event.presenterId]: now + NEXT_VIDEO_MS } };
    case "stopped":
      return { ...stage, goingOn: omitKeys(goingOn, [event.presenterId]) };
    case "givenUp": {
      const presenterId = presenterIn(stage, event.roomId);
      // During an outage, and until its first list, every attempt fails.
      const counts = stage.isCurrent && presenterId !== undefined && presenterId === shown?.presenterId;
      return counts && !dead.includes(presenterId) ? { ...stage, dead: [...dead, presenterId] } : stage;
    }
    case "reachable": {
      const others = without(dead, shown?.presenterId);
      const isBack = left !== null && left.presenterId === shown?.presenterId;
      return others === dead && !isBack ? stage : { ...stage, dead: others, left: isBack ? null : left };
    }
    case "channelLost":
      return { ...stage, isCurrent: false, pin: pin && { ...pin, isMissed: true } };
    case "meetingLeft":
      // The connection can outlive the meeting's page, and wouldn't bring the pin again.
      return { ...EMPTY_STAGE, pin: pin && { ...pin, isNew: true } };
  }
}

function settle(given: StageRoom, now: number, isNotFound: boolean): StageRoom {
  const stage = returnToLeft(followNewPin(given), now);
  const { list, pin, dead, shown, left } = stage;
  const isDead = ({ presenterId }: { presenterId: string }) => dead.includes(presenterId);
  if (shown && isListed(stage, shown.presenterId)) {
    // Most viewers can't choose, so they stay with what was pinned or chosen, and it is tried again.
    const givesWay = shown.why === "first" && isDead(shown) && !list.every(isDead);
    if (!givesWay) return stage;
  } else if (shown && isGoingOn(stage, shown.presenterId, now)) {
    // Others may be live already, and not know that they would be seen and heard.
    return stage;
  }
  const pinned =
    pin && !pin.isNew && !pin.isMissed
      ? list.find(({ presenterId }) => presenterId === pin.presenterId)
      : undefined;
  const next = pinned ?? list.find((entry) => !isDead(entry)) ?? list[0];
  if (!shown && !next) return stage;
  const changed: StageRoom = {
    ...stage,
    shown: next ? { presenterId: next.presenterId, why: pinned ? "pinned" : "first" } : null,
  };
  if (!shown) return changed;
  const isCircle = isNotFound && left?.presenterId === shown.presenterId && now - left.at < CIRCLE_MS;
  const at = isCircle ? left.at : now;
  // Each further try would interrupt the one that can be watched.
  const isGivenUp = next !== undefined && now - at >= RETURN_MS;
  return {
    ...changed,
    left: { ...shown, at },
    dead: isGivenUp ? [...without(dead, shown.presenterId), shown.presenterId] : dead,
  };
}

/** A new pin moves everybody, as soon as a current list names its room. A repeated one leaves a viewer's choice alone. */
function followNewPin(stage: StageRoom): StageRoom {
  const { pin, shown } = stage;
  const presenterId =
    pin?.isNew && !pin.isMissed && stage.isCurrent ? presenterIn(stage, pin.room.roomId) : undefined;
  if (!pin || presenterId === undefined) return stage;
  const known = { ...stage, pin: { ...pin, presenterId, isNew: false } };
  const isRepeated = pin.presenterId === presenterId;
  if (isRepeated && shown?.why === "chosen" && isListed(stage, shown.presenterId)) return known;
  return { ...known, shown: { presenterId, why: "pinned" }, left: null };
}

/** A presentation that was off the list for a moment comes back to the stage. */
function returnToLeft(stage: StageRoom, now: number): StageRoom {
  const { pin, dead, shown, left } = stage;
  if (!left || shown?.why === "chosen" || !isListed(stage, left.presenterId)) return stage;
  const isPinned = pin?.presenterId === left.presenterId && !pin.isMissed;
  const isWanted = now - left.at < RETURN_MS || isPinned;
  const isShown = shown?.presenterId === left.presenterId && shown.why === left.why;
  if (isShown || !isWanted || dead.includes(left.presenterId)) return stage;
  return { ...stage, shown: { presenterId: left.presenterId, why: left.why } };
}
