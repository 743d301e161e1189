import type { DAMClient } from "../../../playback/sync/damClient";
import { damPlaybackStateAtom } from "../../../playback/sync/playbackState";
import { useAtomValue } from "../../../stores/sharedStore";

/** Whether the film on the stage stands still although its room plays, as its player has found out. */
export function useFramesStalled({ client }: { client: DAMClient | null }): boolean {
  // The client reads it from there.
  useAtomValue(damPlaybackStateAtom);
  return client?.framesStalled === true;
}
