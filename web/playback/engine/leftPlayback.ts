import { DamType } from "../../stores/vocabulary";
import type { DAMClient } from "../sync/damClient";
import { serverNow } from "../sync/serverClock";

/** What a stream's player did when it was unmounted, for the next player of the same asset. */
export interface LeftPlayback {
  lastWasPlaying: boolean;
  /** Server time. */
  lastWasPlayingAt: number;
}

const left = new WeakMap<DAMClient, LeftPlayback & { assetId: string | undefined }>();

export function leftPlaybackOf(client: DAMClient): LeftPlayback | undefined {
  const playback = left.get(client);
  return playback?.assetId === client.getDAMStreamData().assetId ? playback : undefined;
}

/** `assetId` is what the element holds, which lags behind the client during a source change. */
export function leavePlayback(
  client: DAMClient,
  { currentTime, paused }: HTMLMediaElement,
  assetId: string | undefined,
): void {
  // Nobody can pause a screenshare, and no control or record would start one that the browser had stopped.
  if (currentTime <= 0 || client.getDAMStreamData().damType === DamType.MEDIAMTX) return;
  left.set(client, { assetId, lastWasPlaying: !paused, lastWasPlayingAt: serverNow() });
}
