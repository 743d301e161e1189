import { PrepareStatus } from "../../stores/vocabulary";

/** Shown in place of a file whose first segments are not uploaded yet. */
export const BUFFERING_TEXT = "Buffering in progress";

/** What was prepared for another buffer mode does not count in the current one. */
export function effectivePrepareStatus(
  status: PrepareStatus | null | undefined,
  mode: { isPreparedInCurrentMode: boolean; isPreparingInCurrentMode: boolean },
): PrepareStatus {
  const counts =
    (status === PrepareStatus.PREPARED && mode.isPreparedInCurrentMode) ||
    (status === PrepareStatus.PREPARING && mode.isPreparingInCurrentMode);
  return counts ? status : PrepareStatus.NOT_PREPARED;
}
