import type { DAMClient } from "../sync/damClient";
import { serverNow } from "../sync/serverClock";

/** What a stream's player showed when it was unmounted, for the next player of the same asset. */
export interface LeftPlayback {
  wasPlaying: boolean;
  /** Server time. */
  leftAt: number;
}

const left = new WeakMap<DAMClient, LeftPlayback & { assetId: string | undefined }>();

export const leftPlaybackOf = (client: DAMClient): LeftPlayback | undefined => {
  const playback = left.get(client);
  return playback?.assetId === client.getDAMStreamData().assetId ? playback : undefined;
};

/** `assetId` is what the element holds, which lags behind the client during a source change. */
export function leavePlayback(
  client: DAMClient,
  { currentTime, paused }: HTMLMediaElement,
  assetId: string | undefined,
): void {
  if (currentTime <= 0) return;
  left.set(client, { assetId, wasPlaying: !paused, leftAt: serverNow() });
}
