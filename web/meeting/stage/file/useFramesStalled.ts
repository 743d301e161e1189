import { type RefObject, useEffect, useState } from "react";
import { pageVisibility } from "../../../platform/pageVisibility";
import { isDrivenByNativeFairplay } from "../../../playback/player/fairplay/webkitElement";
import { ReadyState } from "../../../playback/sync/bufferedRanges";
import type { DAMClient } from "../../../playback/sync/damClient";
import { positionFromRecord } from "../../../playback/sync/extrapolation";
import { damPlaybackStateAtom } from "../../../playback/sync/playbackState";
import { sharedStore } from "../../../stores/sharedStore";
import { DamType } from "../../../stores/vocabulary";

const POLL_INTERVAL_MS = 250;
const STALLED_AFTER_MS = 800;
const LEAST_PROGRESS_SECONDS = 0.02;
/** A longer way back is a seek, which counts as progress. */
const SEEK_BACK_SECONDS = 0.5;

interface FramesStalledInput {
  videoRef: RefObject<HTMLVideoElement | null>;
  /** Null while there is no picture that could stall. */
  client: DAMClient | null;
  sourceKey: string | null;
}

/** Whether a file stands still although the room plays. Also kept in the client's `framesStalled`. */
export function useFramesStalled({ videoRef, client, sourceKey }: FramesStalledInput): boolean {
  const [isStalled, setStalled] = useState(false);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another source starts the clock anew
  useEffect(() => {
    if (!client) return;
    let progressAt = Date.now();
    let lastTime: number | undefined;
    const report = (stalled: boolean) => {
      client.framesStalled = stalled;
      setStalled(stalled);
    };
    const poll = () => {
      const video = videoRef.current;
      if (!video) return;
      // Safari's own FairPlay player reports its buffering itself.
      if (isDrivenByNativeFairplay(video) && client.getDAMStreamData().damType === DamType.LOCAL) {
        report(false);
        return;
      }
      const now = Date.now();
      const advance = lastTime === undefined ? Number.POSITIVE_INFINITY : video.currentTime - lastTime;
      const hasProgressed = advance > LEAST_PROGRESS_SECONDS || advance < -SEEK_BACK_SECONDS;
      lastTime = video.currentTime;
      if (hasProgressed) client.endHandled = false;
      const { playing } = positionFromRecord(sharedStore.get(damPlaybackStateAtom)?.record, client);
      const shouldAdvance = playing && !client.endHandled && !pageVisibility.isPageInactive(now);
      if (hasProgressed || !shouldAdvance) progressAt = now;
      const rests = video.ended || (video.paused && video.readyState >= ReadyState.CURRENT_DATA);
      report(!rests && now - progressAt > STALLED_AFTER_MS);
    };
    const timer = setInterval(poll, POLL_INTERVAL_MS);
    return () => {
      clearInterval(timer);
      report(false);
    };
  }, [videoRef, client, sourceKey]);
  return isStalled;
}
