import { useEffect } from "react";
import { type StageState, stageStateAtom } from "../../stores/meetingRoomState";
import { sharedStore } from "../../stores/sharedStore";

/** Publishes the stage's state for the page's reports. */
export function useStageState(roomId: string | null, state: StageState): void {
  useEffect(() => {
    sharedStore.set(stageStateAtom, roomId ? { roomId, state } : null);
  }, [roomId, state]);
  useEffect(() => () => sharedStore.set(stageStateAtom, null), []);
}
