import type { PlaybackRecord } from "../../web/realtime/events/playback";
import { until } from "./expect";

/** Runs an action, and returns the first later record that `isWanted`, or a still newer one. By default, one of a pause. */
export async function recordAfter(
  listRecords: () => Promise<PlaybackRecord[]>,
  act: () => Promise<unknown>,
  isWanted: (record: PlaybackRecord) => boolean = isPaused,
): Promise<PlaybackRecord> {
  const before = (await listRecords()).length;
  await act();
  return until("the record follows", async () => (await listRecords()).slice(before).findLast(isWanted));
}

const isPaused = ({ state }: PlaybackRecord) => state === "paused";
