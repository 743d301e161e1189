import { useEffect } from "react";
import { type StageState, stageStateAtom } from "../../stores/meetingRoomState";
import { sharedStore } from "../../stores/sharedStore";

/** Tells the page's reports how the stage does. */
export function useStageState(roomId: string | null, state: StageState): void {
  useEffect(() => {
    sharedStore.set(stageStateAtom, roomId ? { roomId, state } : null);
  }, [roomId, state]);
  useEffect(() => () => sharedStore.set(stageStateAtom, null), []);
}
