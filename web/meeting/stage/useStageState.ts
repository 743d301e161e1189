import { useEffect } from "react";
import { type StageNoticeKind, type StageState, stageStateAtom } from "../../stores/meetingRoomState";
import { sharedStore } from "../../stores/sharedStore";

/** Publishes the stage's state for the page's reports. */
export function useStageState(
  roomId: string | null,
  state: StageState,
  notice: StageNoticeKind | undefined,
): void {
  useEffect(() => {
    sharedStore.set(stageStateAtom, roomId ? { roomId, state, notice } : null);
  }, [roomId, state, notice]);
  useEffect(() => () => sharedStore.set(stageStateAtom, null), []);
}
