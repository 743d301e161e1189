import { type RefObject, useEffect } from "react";
import { installPressTracking, onPlaybackPress } from "../../playback/sync/playbackPress";
import { canDecodeFrames, withDecodedFrame } from "../../webrtc/frames/decodedFrame";
import { rtpOfMediaTime } from "../../webrtc/frames/rtpClock";
import { compareFrameAhead } from "./compareFrameAhead";
import type { JanusViewerClient } from "./janusViewerClient";

const FRAME_CLOCK_EVERY = 10;
const LOG_MISSES_EVERY = 30;

export type FrameTimingClient = Pick<
  JanusViewerClient,
  "lookupForRtp" | "lookupNearestForRtp" | "setLastDisplayedPTS" | "setLastDisplayedFps" | "displayedFrames"
>;

function followDisplayedFrames(video: HTMLVideoElement, client: FrameTimingClient): () => void {
  const log = client.displayedFrames;
  let misses = 0;
  let clockFrames = 0;

  const noteFrameClock = (rtp: number) => {
    if (!log.wantsFrameClock()) return;
    if (clockFrames % FRAME_CLOCK_EVERY === 0) {
      withDecodedFrame(video, ({ timestamp }) => log.noteFrameClock(rtp, timestamp / 1_000_000));
    }
    clockFrames += 1;
  };
  const noteFrame = (now: number, metadata: VideoFrameCallbackMetadata) => {
    const { presentationTime, mediaTime } = metadata;
    const rtp = metadata.rtpTimestamp ?? rtpOfMediaTime(mediaTime);
    const hit = client.lookupForRtp(rtp);
    if (!hit) {
      misses += 1;
      if (misses % LOG_MISSES_EVERY === 1) {
        console.debug(`[displayed-pts] ring miss rtp ${rtp} (${misses} since the last hit)`);
      }
      return;
    }
    const { pts, fps } = hit;
    if (misses > 0) {
      console.debug(`[displayed-pts] hit after ${misses} misses: rtp ${rtp} → ${pts.toFixed(3)}`);
      misses = 0;
    }
    client.setLastDisplayedPTS(pts);
    client.setLastDisplayedFps(fps);
    log.noteFrame(presentationTime ?? now, pts, fps, rtp, mediaTime);
    noteFrameClock(rtp);
  };

  const look = (now: number, metadata: VideoFrameCallbackMetadata) => {
    request = video.requestVideoFrameCallback(look);
    noteFrame(now, metadata);
  };
  let request = video.requestVideoFrameCallback(look);

  log.setRtpResolver(client.lookupNearestForRtp);
  let endPresses = () => {};
  if (canDecodeFrames()) {
    installPressTracking(document);
    endPresses = onPlaybackPress((at) => {
      withDecodedFrame(video, (frame) =>
        log.notePressFrame({
          at,
          mediaTime: frame.timestamp / 1_000_000,
          ...compareFrameAhead(video, frame),
        }),
      );
    });
  }
  return () => {
    endPresses();
    log.setRtpResolver(null);
    video.cancelVideoFrameCallback(request);
    client.setLastDisplayedPTS(null);
    client.setLastDisplayedFps(null);
    log.clear();
  };
}

/** Keeps account of which file frames the live stage shows. */
export function useDisplayedPts({
  videoRef,
  client,
  isDAM = false,
  videoReady,
}: {
  videoRef: RefObject<HTMLVideoElement | null>;
  client: FrameTimingClient | null;
  /** A buffered stream names no file frames. */
  isDAM?: boolean;
  videoReady: boolean;
}): void {
  // biome-ignore lint/correctness/useExhaustiveDependencies: a ready video can be another element in the same ref
  useEffect(() => {
    const video = videoRef.current;
    if (isDAM || !video?.requestVideoFrameCallback || !client) return;
    return followDisplayedFrames(video, client);
  }, [videoRef, client, isDAM, videoReady]);
}
