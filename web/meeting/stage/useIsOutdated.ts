import { useEffect, useRef, useState } from "react";
import { backgroundHeartbeat } from "../../realtime/heartbeat";
import { stageRoomAtom } from "../../stores/meetingRoomState";
import { atom, useAtomValue } from "../../stores/sharedStore";

const OUTDATED_AFTER_MS = 120_000;

const isListCurrentAtom = atom((get) => get(stageRoomAtom).isCurrent);

/**
 * Whether the page has gone without the meeting's list for so long that what it shows may have ended. The time for which
 * the computer slept counts.
 */
export function useIsOutdated(): boolean {
  const isCurrent = useAtomValue(isListCurrentAtom);
  const [isOutdated, setOutdated] = useState(false);
  const knownAt = useRef(Date.now());
  useEffect(() => {
    if (isCurrent) {
      knownAt.current = Date.now();
      setOutdated(false);
    }
    let checkedAt = Date.now();
    let trustedFrom = 0;
    return backgroundHeartbeat.subscribe(() => {
      const now = Date.now();
      // A computer that wakes still takes its connection for a good one: it has to hold first.
      if (now - checkedAt >= OUTDATED_AFTER_MS) trustedFrom = now + OUTDATED_AFTER_MS;
      checkedAt = now;
      if (isCurrent && now >= trustedFrom) knownAt.current = now;
      setOutdated(now - knownAt.current >= OUTDATED_AFTER_MS);
    });
  }, [isCurrent]);
  return isOutdated && !isCurrent;
}
