import { useEffect, useRef } from "react";
import { sharedStore } from "../../stores/sharedStore";
import { useMeetingIdentity } from "../session/useMeetingIdentity";
import { type PlaybackActivityAction, playbackActivityItemsAtom } from "./activityFeed";

/** People need this long to notice a button that has turned, and to stop a hand that is on its way. */
const REACTION_MS = 700;

interface Turns {
  on: readonly PlaybackActivityAction[];
  off: readonly PlaybackActivityAction[];
}

/**
 * For a button that shows `isOn` and changes it, as do the actions in `turns`. The returned function says whether a
 * press now would undo what somebody else has just done, and what the press itself was meant to do.
 */
export function useOvertakenPress(isOn: boolean, turns: Turns): () => boolean {
  const { userId } = useMeetingIdentity();
  const turned = useRef({ isOn, atMs: Number.NEGATIVE_INFINITY });
  useEffect(() => {
    if (turned.current.isOn !== isOn) turned.current = { isOn, atMs: performance.now() };
  }, [isOn]);
  return () => {
    if (performance.now() - turned.current.atMs >= REACTION_MS) return false;
    const latest = sharedStore
      .get(playbackActivityItemsAtom)
      .findLast(({ action }) => turns.on.includes(action) || turns.off.includes(action));
    // A film also stops at its end, or for the next one.
    const isByPress = latest !== undefined && turns[isOn ? "on" : "off"].includes(latest.action);
    return isByPress && latest.actorId !== userId;
  };
}
